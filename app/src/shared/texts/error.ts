import type { Family } from './family.ts'

export const error = {
  'error.notEnoughCashTendered': 'The cash handed over is less than the total.',
  'error.emptySale': 'The basket is empty.',
  'error.unknownStockItem': 'A product in the basket is no longer stocked here.',
  'error.packLevelNotSold': "A product in the basket isn't sold in that pack any more.",
  'error.batchExpired': "A batch in the basket has expired and can't be sold. Choose another batch.",
  'error.unknownBatch': 'A batch in the basket is no longer on record. Choose another batch.',
  'error.stockItemAlreadyExists': 'This product is already stocked here. Search for it again.',
  'error.priceAlreadySet': 'This pack already has a price here. Search for it again.',
  'error.packLevelsChanged':
    "The catalogue's Pack Levels for this product changed again, or were decided already. Look at them once more.",
  'error.mergeNotSuggested':
    'That merge was decided already, or the products no longer match. The list now shows what is left.',
  'error.other': "The Sale couldn't be completed. Please try again.",
  'error.databaseDamaged':
    'A part of this PC’s records can’t be read. Close Corvessa and open it again, which mends them. If you see this again, carry on without that part, and call Corvessa.',
  'error.invalidSupplier': 'Check the Supplier’s name, phone and notes.',
  'error.supplierNameTaken': 'There is already a Supplier with that name.',
  'error.unknownSupplier': 'That Supplier can’t be found here.',
  'error.supplierPaymentTooLarge': 'That’s more than the Supplier is owed.',
  'error.recordedOtherwise':
    'This is on record already, as you typed it before. Leave the form, and look at what was recorded.',
  'error.saleRecorded':
    'This basket was sold already, and something has changed since: see Receipts. Empty it before you sell anything more.',
  'error.supplierBalanceTooLow': 'That would take the balance below zero: the Supplier is owed less than that.',
  'error.invalidPurchaseOrder': 'Check the Purchase Order’s lines and note.',
  'error.purchaseOrderMade':
    'This Purchase Order is made already, as it stood before. Start fresh, or look for it in the list.',
  'error.deliveryRecorded':
    'This Delivery is on record already, as it stood before. Start fresh to record another one.',
  'error.unknownPurchaseOrder': 'That Purchase Order can’t be found here.',
  'error.notSignedIn': 'Nobody is signed in. Sign in again.',
  'error.notPermitted': 'You don’t have permission to do that.',
  'error.mustChangePin': 'Choose your own PIN first.',
  'error.invalidPin': 'A PIN is 4 to 6 digits.',
  'error.weakPin': 'That PIN is too easy to guess. Choose another.',
  'error.wrongPin': 'That isn’t the right PIN.',
  'error.pinUnchanged': 'Choose a PIN different from the one you were given.',
  'error.staffNameTaken': 'Someone with that name already works here.',
  'error.roleNameTaken': 'There is already a Role with that name.',
  'error.overGrant': 'You can’t give a Role with Permissions you don’t hold.',
  'error.lastOwner': 'The last Owner can’t be removed.',
  'error.cannotRemoveSelf': 'You can’t remove yourself.',
  'error.invalidStaffMember': 'Check the name and Roles.',
  'error.invalidRole': 'Check the Role’s name and Permissions.',
  'error.unknownStaffMember': 'That person no longer works here.',
  'error.unknownRole': 'That Role no longer exists.',
  'error.alreadySetUp': 'This counter already has its first Owner.',
  'error.staffOther': 'That couldn’t be saved. Please try again.',
  'error.noOpenTillSession': 'The till isn’t open. Open it with its float first.',
  'error.tillSessionAlreadyOpen': 'The till is already open.',
  'error.tillHandoverDue': 'Count and close the open till before you sell.',
  'error.invalidCashCount': 'The count doesn’t add up. Check each row.',
  'error.invalidAmount': 'That isn’t an amount the counter can take.',
  'error.invalidSetting': 'That setting can’t be saved.',
  'error.invalidBuyer': 'Check the buyer’s details: a name on one line, and a TIN of letters, digits and dashes.',
  'error.invalidAskedWord': 'That can’t be noted: use a word or name of up to 60 characters.',
  'error.invalidTaxRegistration':
    'Check the Tax Registration: a VAT-registered Pharmacy needs its TIN, and a day it holds from.',
  'error.invalidText': 'Text can’t hold control characters: type it again, or take it out of the cell it came from.',
  'error.changeOther': "The change couldn't be saved.",
  'error.tillOther': 'That couldn’t be saved. Please try again.',
  'error.fileHeld': 'That file couldn’t be replaced. Close it in Excel and try again.',
  'error.updating': 'Corvessa is closing to update. It opens again in a moment.',
  'error.creditBlocked':
    'This account went over its credit limit on PCs that were apart. No more credit until a Repayment brings it within the limit.',
  'error.stockCountWaiting':
    "Other PCs haven't reported in up to this count yet. Wait for them, or approve now with a manager's PIN.",
  'error.saleKnown': 'That Sale is on this PC: find it by its Receipt Number and return it from there.',
  'error.invalidApproval': 'That needs an approver’s name, PIN and reason first. Ask again.',
  'error.invalidReason': 'Pick a reason, and say what it is for “Other”.',
  'error.invalidPriceChange': 'That isn’t a new price the counter can take.',
  'error.saleAlreadyVoided': 'That Sale is already Voided.',
  'error.saleNotInOpenTill': 'Only a Sale of the till open on this PC can be Voided.',
  'error.unknownException': 'That isn’t an Exception.',
  'error.invalidFilter': 'Check the filters.',
  'error.unknownSale': 'That Sale can’t be found.',
  'error.invalidCreditAccount': 'Check the account’s name, phone, TIN and limit.',
  'error.creditAccountNameTaken': 'There is already a Credit Account with that name.',
  'error.unknownCreditAccount': 'That Credit Account can’t be found here.',
  'error.overCreditLimit': 'That takes the account over its credit limit: a manager must approve.',
  'error.withinCreditLimit': 'That stays within the credit limit.',
  'error.repaymentTooLarge': 'That’s more than the account owes.',
  'error.invalidPayment': 'Check the payments.',
  'error.paymentsDontAddUp': 'The payments don’t add up to the total.',
  'error.unknownProduct': 'That product isn’t on record.',
  'error.tooManyPinnedTiles': 'Every tile is already pinned. Unpin one first.',
  'error.invalidImport': 'That can’t be done to this import now. Read where it stands, and try again.',
  'error.entryTooLarge': 'That is too much to record in one go. Record it in smaller parts.',
  'error.expiryUnknown': 'This batch’s expiry is unknown: add it first.',
  'error.expiryKnown': 'This batch has an expiry already: a manager corrects it.',
  'error.alreadyChecked': 'This batch has been checked already, maybe on another PC.',
  'error.batchNumberTaken': 'Another batch of this product has that number already.',
  'error.nothingToCorrect': 'That is what the batch says already.',
  'error.unknownStockCount': 'That Stock Count can’t be found.',
  'error.stockCountInProgress': 'A Stock Count is being counted on this PC already.',
  'error.stockCountNotCounting': 'That Stock Count isn’t being counted here.',
  'error.stockCountFull':
    'This Stock Count holds as much as can be approved at once. Finish it, and start another for the rest.',
  'error.emptyStockCount': 'Nothing has been counted yet. Count a Stock Item, or discard the count.',
  'error.stockCountApproved': 'That Stock Count is approved already: it adjusts stock once.',
  'error.stockCountNotFinished': 'Finish counting before it is approved.',
  'error.stockCountDiscarded': 'That Stock Count was discarded.',
  'error.alreadyCounted': 'It has been counted already: correct it with a Stock Count.',
  'error.invalidQuantity': 'Check the quantities.',
  'error.invalidBatch': 'Check the batch number and expiry.',
  'error.unknownPackLevel': 'That Pack Level isn’t the product’s.',
  'error.invalidBarcode': 'That isn’t a barcode. Scan the pack again.',
  'error.barcodeInCatalogue': 'That barcode is already in the Master Catalogue, for the product it names.',
  'error.packLevelTaken': 'The product has a Pack Level of that name already.',
  'error.invalidPrice': 'Type the price it sells for.',
  'error.invalidProductGroup': 'A group needs a name, short enough for its pill.',
  'error.unknownProductGroup': 'That group isn’t here any more: it may have been deleted on another PC.',
  'error.productGroupNameTaken': 'There is already a group with that name.',
  'error.productGroupsChanged': 'The groups changed on another PC. Here they are as they are now: move it again.',
  'error.saleReturned': 'That Sale has a Return, so it can’t be Voided. Return the rest instead.',
  'error.invalidReturn': 'Choose what comes back from the Sale.',
  'error.salePaymentNotHere':
    'The payment for that Sale hasn’t arrived from its PC yet. Return it once it has, or on the PC that sold it.',
  'error.returnTooLarge': 'That is more than can still be returned.',
  'error.nothingRepaid':
    'None of this refund is credit the account has already repaid, so it goes back on the account.',
  'error.repaidInCashTooLarge': 'That is more than the account has already repaid of this refund.',
  'error.invalidRegistration': 'That registration isn’t right: check the number and date.',
  'error.registrationNumberTaken': 'Someone here already holds that registration number.',
  'error.notAPharmacist': 'They hold no Pharmacist Registration.',
  'error.registrationExpired': 'That Pharmacist Registration has expired, so it can’t authorise.',
  'error.alreadyOnDuty': 'They are already on duty.',
  'error.notOnDuty': 'Nobody is on duty.',
  'error.otherOnDuty': 'Somebody else is on duty by now.',
  'error.invalidPatient': 'That Patient isn’t right: check the name and phone.',
  'error.unknownPatient': 'That Patient isn’t one of this pharmacy’s.',
  'error.dispensingNeeded': 'Who is this medicine for? A prescription medicine needs its details, or No prescription.',
  'error.invalidDispensing': 'The prescription details aren’t complete.',
  'error.prescriptionNeeded': 'This needs a prescription: the patient and the prescriber.',
  'error.pharmacistPinNeeded': 'A pharmacist must enter their PIN again.',
  'error.unknownReturn': 'That Return isn’t one of this pharmacy’s.',
  'error.pcRetired': 'This PC was retired: it sells nothing more, and brings nothing in.',
} as const satisfies Family<'error'>

type CodeOf<Key> = Key extends `error.${infer Code}` ? Code : never

/** Where the rules refuse with one of these, people read "That couldn't be saved", or what their screen says by itself. */
type WithoutText =
  // The records came from elsewhere, and nobody waits for an answer.
  | 'brokenChain'
  | 'entryConflict'
  | 'invalidCatalogue'
  | 'malformedEntry'
  | 'wrongEntryId'
  | 'wrongPharmacy'
  // No screen sends it: what it needs is asked for first.
  | 'catalogueProductLocked'
  | 'invalidDelivery'
  | 'invalidFormId'
  | 'invalidPcName'
  | 'invalidProduct'
  | 'notRetired'
  | 'unknownCommand'
  | 'unknownPc'
  | 'unknownQuery'
  | 'unsupportedPaymentMethod'
  // The till's steps have one sentence for them all.
  | 'invalidMomoReference'
  | 'momoReferenceAlreadyGiven'
  | 'notMomoPayment'
  | 'unknownPayment'
  // The start says it, and a strip does.
  | 'databaseTooOld'
  | 'olderCopy'
  // The drawer says it, and the form that retires a PC.
  | 'drawerOpenedAlready'
  | 'notRecorded'
  | 'offline'
  | 'refused'
  | 'wrongPassword'

declare global {
  interface RefusalCodes extends Record<CodeOf<keyof typeof error> | WithoutText, unknown> {}
}
