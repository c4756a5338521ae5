import { EXCEPTION_LIST } from '@corvessa/domain-core/rules'
import { projectionRules } from '@corvessa/domain-core/testing'
import { openPharmacyOfEverything } from '@corvessa/testing'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { pcLookup } from '../../words/pcs.ts'
import { activityEntryText } from './activity/activity-words.ts'
import { exceptionText } from './exceptions/exception-words.ts'

let pharmacy: Awaited<ReturnType<typeof openPharmacyOfEverything>>
beforeAll(async () => {
  pharmacy = await openPharmacyOfEverything()
})
afterAll(async () => {
  for (const pc of pharmacy.pcs) await pc.close()
})

test('each kind of exception is told in a sentence', async () => {
  const { front, back, lost } = pharmacy
  const pcOf = pcLookup(
    null,
    Object.entries({ Front: front, Back: back, 'Side till': lost }).map(([name, { core }]) => ({
      deviceId: core.device.id,
      prefix: core.device.receiptPrefix,
      name,
    })),
  )
  const told: Record<string, string> = {}
  for (const kind of Object.values(EXCEPTION_LIST).flat()) {
    if (kind === 'deviceUnseen') continue // nothing raises it
    const { rows } = await front.core.query({ type: 'exceptions', kind, limit: 1 })
    told[kind] = rows[0] ? exceptionText(rows[0], pcOf) : 'It was never made.'
  }
  expect(told).toEqual({
    void: 'Void of KA-000013, GHS 5.00',
    return: 'Return KB-R000001 of KA-000013, GHS 5.00',
    repaidCreditInCash: 'Return KA-R000001 of KA-000001 refunded in cash after credit repaid, GHS 3.00',
    priceChange: 'Price change on KA-000004, GHS 2.00 off (20%)',
    cashPayout: 'Cash payout, GHS 7.00',
    overCreditLimit: 'Over the credit limit: Hill Top, GHS 5.00 over on KA-000002',
    creditOvershoot: 'Clinic went GHS 5.00 over the credit limit on PCs apart, credit blocked',
    returnMismatch: "Return KB-R000001 of KA-000013 doesn't match: the Sale was Voided on another PC",
    taxMismatch:
      "Sale KB-000002, GHS 5.00, its tax doesn't match its rates, so it is left out of the tax export. Check the PC it came from",
    supplierBalanceCorrection: 'Osu Wholesale’s balance corrected up by GHS 2.00',
    tillVariance: 'Till short by GHS 10.00',
    tillClosedTwice: 'Till counted twice: GHS 90.00 first, then GHS 95.00 on another PC. The first count stands.',
    momoReferencesMissing: '2 MoMo payments with no MoMo Reference at till close, GHS 20.00',
    stockAdjustment: 'Stock Count adjusted Soap',
    missingStock: 'Missing Stock: Plaster, 15 short at KA-000012',
    batchCorrection: 'Batch P7 of Plaster corrected',
    expiryCheckDifference: 'Expiry Check of Plaster, batch no number: 2 fewer than on record',
    lateSyncCorrection: 'Late sync: Soap, 10 put back after a Sale from before its count',
    catalogueChange: 'A catalogue update changed the Kind, Medicine Class or flags of 1 stocked Product: Cetirizine',
    noPharmacistOnDuty: 'No pharmacist on duty 1 Sept 2026 08:20–08:20: 1 Class A/B line',
    noPrescriptionDay: 'Class A with no prescription on 1 Sept 2026: 1 Sale',
    dispensing: 'Class A dispensing: Amoxicillin, KA-000011',
    precursorSale: 'Precursor sale: Ephedrine, 10 units, KA-000008',
    staffChange: 'Staff change: Esi Owusu',
    roleChange: 'Role change',
    pinReset: 'PIN reset: Esi Owusu',
    repeatedLockouts: 'Repeated lockouts: Esi Owusu',
    actionAfterRemoval: 'Esi Owusu acted after being removed',
    clockRollback: "Front's clock went back 9 minutes: Corvessa carried on from the time it had",
    clockDrift: "The PCs' clock was 4 minutes behind, found when Front reached Corvessa online again: it is right now",
    unsentEntries: 'Front kept 3 sales only on that PC for over two weeks (9 records in all)',
    dataLoss: 'Side till was used after it was retired; what it recorded since may be only on its drive',
    afterRetirement: 'Side till recorded 2 things after it was retired',
    chainSplit:
      'Side till’s records no longer match the copy the other PCs hold: what it records now can’t reach them. Replace that PC',
    lostChange: 'Cover Target changed on two PCs: this change lost',
    mergeProblem:
      "An Entry from Front couldn't be checked against the rules for PCs that were apart: it is kept, check it in the Activity log",
    newerVersion:
      'An Entry from PC newer-pc (labelPrinted, version 1) needs a newer Corvessa on this PC: it is kept and passed on, and shows once this PC is updated',
    unprojectable:
      "An Entry from PC newer-pc (cashPayout, version 1) couldn't be shown on this PC: it is kept and passed on. Check that PC's Corvessa",
    clockSkew:
      "Side till's clock was 15 minutes ahead before it was put right: the times of its Entries before then are wrong",
  })
})

test('each type of entry is told in a sentence', async () => {
  const { ownerReads } = pharmacy.front.core
  const told: Record<string, string> = {}
  for (let after: string | null | undefined; after !== null; ) {
    const { rows, next } = await ownerReads.activity({ limit: 500, after })
    for (const row of rows) told[row.entryType] ??= activityEntryText(row)
    after = next
  }
  const types = [...projectionRules.types].filter(([, { activity }]) => activity !== null)
  expect(Object.keys(told).sort()).toEqual(types.map(([type]) => type).sort())
  expect(told).toEqual({
    roleDefined: 'Added the Role Cashier',
    roleChanged: 'Changed the Role Cashier',
    staffMemberAdded: 'Added Yaw Asante to this Pharmacy',
    staffRolesSet: 'Changed Yaw Asante’s Roles',
    staffMemberRemoved: 'Removed Esi Owusu from this Pharmacy',
    pinReset: 'Reset Esi Owusu’s PIN',
    pinChanged: 'Changed their PIN',
    pinRehashed: 'Their PIN is now stored more safely',
    staffSignedIn: 'Signed in',
    pinRefused: 'Typed a wrong PIN',
    staffLockedOut: 'Locked out after too many wrong PINs',
    pharmacySettingsSet: 'Changed the Pharmacy’s settings',
    pharmacistRegistrationSet: 'Set the Pharmacist Registration of Kofi Boateng: PC 7',
    patientAdded: 'Added Patient Efua Antwi',
    patientChanged: 'Changed Patient Adwoa Sarpong-Antwi',
    dutyStarted: 'Kofi Boateng went on duty (PC 7)',
    dutyConfirmed: 'Kofi Boateng said they are still on duty',
    dutyEnded: 'Kofi Boateng’s Duty Period ended with the till',
    dispensingAuthorised: 'Kofi Boateng entered their PIN for a Dispensing (PC 7)',
    dispensing: 'Dispensing record for KA-000011: Adwoa Sarpong-Antwi',
    precursorSold: 'Precursor Sale KA-000008',
    noPharmacistOnDuty: 'Sold Class A/B lines with no pharmacist on duty (KA-000009)',
    noPrescriptionDay: 'Sold Class A with no prescription (KA-000009)',
    localProductAdded: 'Added Local Product Plaster',
    regulatoryAttributesSet: 'Set the Medicine Class and flags of Zinc',
    barcodeLinked: 'Linked a barcode to Zinc',
    packLevelAdded: 'Added a Pack Level to Zinc',
    medicineClassSuggested: 'Suggested another Medicine Class for Cetirizine',
    catalogueChanged: 'A catalogue update changed stocked Products',
    stockItemAdded: 'Added Stock Item Plaster',
    packLevelPriced: 'Set a price at the counter',
    pricesReviewed: 'Looked over prices set at the counter',
    packLevelsAccepted: 'Took the catalogue’s Pack Levels for Cetirizine',
    packLevelsDeclined: 'Kept the Pharmacy’s own Pack Levels for Folic acid',
    productMerged: 'Merged Vitamin C with the catalogue’s Product',
    productMergeDeclined: 'Kept Zinc apart from the catalogue’s Product',
    delivery: 'Recorded Delivery INV 7 from Osu Wholesale on credit, GHS 15.00',
    batchExpiryAdded: 'Added the expiry of Plaster, batch no number',
    batchCorrected: 'Corrected Plaster, batch P7, Other: As agreed',
    stockCountStarted: 'Started a Stock Count',
    stockItemCounted: 'Counted Soap',
    stockCountFinished: 'Finished a Stock Count',
    stockCountDiscarded: 'Discarded a Stock Count',
    stockCountApproved: 'Approved a Stock Count, Other: As agreed',
    openingCount: 'Recorded the opening stock of Plaster',
    stockAdjusted: 'Wrote off Plaster, Other: As agreed',
    expiryChecked: 'Expiry Check of Plaster, batch no number',
    reorderLevelSet: 'Set the reorder level of Zinc',
    tillSessionOpened: 'Opened the till with a float of GHS 100.00',
    tillSessionClosed: 'Counted and closed the till, variance GHS -5.00',
    sale: 'Sale KB-000002, GHS 5.00',
    missingStock: 'Missing Stock: Plaster went below zero at KA-000012',
    salePayment: 'Cash payment GHS 5.00 for KB-000002',
    saleReturned: 'Return KB-R000001 of KA-000013, GHS 5.00, Other: As agreed',
    returnRefundedInCash: 'Paid GHS 3.00 of Return KA-R000001 in cash: credit already repaid, Other: As agreed',
    unseenSaleReturned: 'Return KA-R000002 of ZZ-000009 (Sale not on this PC), GHS 10.00, Other: As agreed',
    askedNotStocked: 'Asked for and not stocked: Zincovit',
    tilePlacementSet: 'Set the tile of Zinc back to automatic',
    productGroupAdded: 'Added the group Babies',
    productGroupRenamed: 'Renamed a group to Mothers and babies',
    productGroupDeleted: 'Deleted the group Mothers and babies',
    productGroupsReordered: 'Changed the order of the groups',
    productGroupMemberAdded: 'Put Zinc in Mothers and babies',
    productGroupMemberRemoved: 'Took Zinc out of Mothers and babies',
    supplierAdded: 'Added Supplier Osu Wholesale',
    supplierChanged: 'Changed Supplier Osu Wholesale',
    supplierPayment: 'Paid Osu Wholesale GHS 5.00',
    supplierBalanceAdjusted: 'Adjusted Osu Wholesale’s balance by GHS 2.00, Other: As agreed',
    protectedActionApproved: 'Approved a Stock Count, Other: As agreed',
    momoReferenceAdded: 'Added MoMo Reference MP 8 to KA-000005',
    momoReferencesMissing: 'Closed the till with MoMo payments missing a MoMo Reference, GHS 20.00',
    purchaseOrderCreated: 'Made Purchase Order KA-P000001 for Osu Wholesale',
    taxRegistrationSet: 'Set the Tax Registration',
    cashPayout: 'Cash payout GHS 7.00, Other: As agreed',
    saleVoided: 'Voided Sale KA-000013, GHS 5.00, Other: As agreed',
    creditAccountAdded: 'Added Credit Account Clinic',
    creditAccountChanged: 'Changed Credit Account Hill Top',
    repayment: 'Repayment GHS 15.00 from Hill Top',
    creditBalanceAdjusted: 'Adjusted Hill Top’s balance by GHS -1.00, Other: As agreed',
    exceptionSeen: 'Marked an Exception seen',
    deviceRetired: 'Retired a PC',
    entriesRecovered: 'Brought back records from a backup or a drive',
    chainSplit: 'Found a PC whose records no longer match the copy the other PCs hold',
    pcNamed: 'Named a PC Side till',
  })
})
