/**
 * Everything the system says to people, in English: one table of dotted keys, one file a family. A family is a screen,
 * a flow or a part of the system; its file holds the texts that are shown by now.
 *
 * A counted text has two keys, one ending in "One" for exactly one, and the caller picks. Amounts, days, times and
 * counts are formatted before they are put in.
 */
import { accountForm } from './accountForm.ts'
import { activity } from './activity.ts'
import { addExpiry } from './addExpiry.ts'
import { addLocal } from './addLocal.ts'
import { addPharmacy } from './addPharmacy.ts'
import { adjust } from './adjust.ts'
import { analytics } from './analytics.ts'
import { analyticsExport } from './analyticsExport.ts'
import { app } from './app.ts'
import { approval } from './approval.ts'
import { arriving } from './arriving.ts'
import { asked } from './asked.ts'
import { backup } from './backup.ts'
import { basket } from './basket.ts'
import { batch } from './batch.ts'
import { buyer } from './buyer.ts'
import { cash } from './cash.ts'
import { change } from './change.ts'
import { check } from './check.ts'
import { choose } from './choose.ts'
import { correct } from './correct.ts'
import { counting } from './counting.ts'
import { counts } from './counts.ts'
import { credit } from './credit.ts'
import { creditScreen } from './creditScreen.ts'
import { csvExport } from './csvExport.ts'
import { date } from './date.ts'
import { delivery } from './delivery.ts'
import { dispensing } from './dispensing.ts'
import { done } from './done.ts'
import { draft } from './draft.ts'
import { drawer } from './drawer.ts'
import { duty } from './duty.ts'
import { entry } from './entry.ts'
import { error } from './error.ts'
import { exceptions } from './exceptions.ts'
import { expired } from './expired.ts'
import { expiring } from './expiring.ts'
import { expiry } from './expiry.ts'
import { groups } from './groups.ts'
import { hardware } from './hardware.ts'
import { heldEntries } from './heldEntries.ts'
import { help } from './help.ts'
import { openingImport } from './import.ts'
import { keys } from './keys.ts'
import { lanNote } from './lanNote.ts'
import { leave } from './leave.ts'
import { link } from './link.ts'
import { list } from './list.ts'
import { medicineClass } from './medicineClass.ts'
import { merges } from './merges.ts'
import { missing } from './missing.ts'
import { momo } from './momo.ts'
import { month } from './month.ts'
import { nav } from './nav.ts'
import { number } from './number.ts'
import { olderCopy } from './olderCopy.ts'
import { opening } from './opening.ts'
import { orderForm } from './orderForm.ts'
import { orders } from './orders.ts'
import { overLimit } from './overLimit.ts'
import { oversight } from './oversight.ts'
import { ownerSignIn } from './ownerSignIn.ts'
import { packLevels } from './packLevels.ts'
import { pairing } from './pairing.ts'
import { patients } from './patients.ts'
import { pay } from './pay.ts'
import { payout } from './payout.ts'
import { pcs } from './pcs.ts'
import { permission } from './permission.ts'
import { pharmacy } from './pharmacy.ts'
import { pharmacyAdded } from './pharmacyAdded.ts'
import { pin } from './pin.ts'
import { po } from './po.ts'
import { price } from './price.ts'
import { prices } from './prices.ts'
import { productKind } from './productKind.ts'
import { products } from './products.ts'
import { protectedActions } from './protected.ts'
import { read } from './read.ts'
import { reason } from './reason.ts'
import { receipt } from './receipt.ts'
import { receipts } from './receipts.ts'
import { recovery } from './recovery.ts'
import { registration } from './registration.ts'
import { repayment } from './repayment.ts'
import { replace } from './replace.ts'
import { replacing } from './replacing.ts'
import { retired } from './retired.ts'
import { returnMismatch } from './returnMismatch.ts'
import { returns } from './returns.ts'
import { roles } from './roles.ts'
import { runningLow } from './runningLow.ts'
import { rx } from './rx.ts'
import { scan } from './scan.ts'
import { search } from './search.ts'
import { session } from './session.ts'
import { setting } from './setting.ts'
import { settings } from './settings.ts'
import { setup } from './setup.ts'
import { signin } from './signin.ts'
import { signup } from './signup.ts'
import { staff } from './staff.ts'
import { start } from './start.ts'
import { startup } from './startup.ts'
import { stock } from './stock.ts'
import { strip } from './strip.ts'
import { supplierAdjust } from './supplierAdjust.ts'
import { supplierForm } from './supplierForm.ts'
import { supplierPay } from './supplierPay.ts'
import { suppliers } from './suppliers.ts'
import { tag } from './tag.ts'
import { tax } from './tax.ts'
import { taxCategory } from './taxCategory.ts'
import { taxExport } from './taxExport.ts'
import { tiles } from './tiles.ts'
import { till } from './till.ts'
import { tillScreen } from './tillScreen.ts'
import { unknown } from './unknown.ts'
import { unseenReturn } from './unseenReturn.ts'
import { update } from './update.ts'
import { voiding } from './void.ts'
import { waiting } from './waiting.ts'
import { welcome } from './welcome.ts'
import { writeOff } from './writeOff.ts'

export const messages = {
  ...accountForm,
  ...activity,
  ...addExpiry,
  ...addLocal,
  ...addPharmacy,
  ...adjust,
  ...analytics,
  ...analyticsExport,
  ...app,
  ...approval,
  ...arriving,
  ...asked,
  ...backup,
  ...basket,
  ...batch,
  ...buyer,
  ...cash,
  ...change,
  ...check,
  ...choose,
  ...correct,
  ...counting,
  ...counts,
  ...credit,
  ...creditScreen,
  ...csvExport,
  ...date,
  ...delivery,
  ...dispensing,
  ...done,
  ...draft,
  ...drawer,
  ...duty,
  ...entry,
  ...error,
  ...exceptions,
  ...expired,
  ...expiring,
  ...expiry,
  ...groups,
  ...hardware,
  ...heldEntries,
  ...help,
  ...openingImport,
  ...keys,
  ...lanNote,
  ...leave,
  ...link,
  ...list,
  ...medicineClass,
  ...merges,
  ...missing,
  ...momo,
  ...month,
  ...nav,
  ...number,
  ...olderCopy,
  ...opening,
  ...orderForm,
  ...orders,
  ...overLimit,
  ...oversight,
  ...ownerSignIn,
  ...packLevels,
  ...pairing,
  ...patients,
  ...pay,
  ...payout,
  ...pcs,
  ...permission,
  ...pharmacy,
  ...pharmacyAdded,
  ...pin,
  ...po,
  ...price,
  ...prices,
  ...productKind,
  ...products,
  ...protectedActions,
  ...read,
  ...reason,
  ...receipt,
  ...receipts,
  ...recovery,
  ...registration,
  ...repayment,
  ...replace,
  ...replacing,
  ...retired,
  ...returnMismatch,
  ...returns,
  ...roles,
  ...runningLow,
  ...rx,
  ...scan,
  ...search,
  ...session,
  ...setting,
  ...settings,
  ...setup,
  ...signin,
  ...signup,
  ...staff,
  ...start,
  ...startup,
  ...stock,
  ...strip,
  ...supplierAdjust,
  ...supplierForm,
  ...supplierPay,
  ...suppliers,
  ...tag,
  ...tax,
  ...taxCategory,
  ...taxExport,
  ...tiles,
  ...till,
  ...tillScreen,
  ...unknown,
  ...unseenReturn,
  ...update,
  ...voiding,
  ...waiting,
  ...welcome,
  ...writeOff,
}

type Messages = typeof messages
export type MessageKey = keyof Messages

type PlaceholdersOf<Text extends string> = Text extends `${string}{${infer Name}}${infer Rest}`
  ? Name | PlaceholdersOf<Rest>
  : never

type ValuesOf<Key extends MessageKey> = [PlaceholdersOf<Messages[Key]>] extends [never]
  ? []
  : [values: Record<PlaceholdersOf<Messages[Key]>, string | number>]

/** The keys whose texts have nothing to fill in: what a caller may hand on without knowing the text. */
export type PlainMessageKey = {
  [Key in MessageKey]: ValuesOf<Key> extends [] ? Key : never
}[MessageKey]

/** What the compiler says of a key without a text. */
interface NoText<Key extends string> {
  noTextFor: Key
}

export const hasMessage = (key: string): key is MessageKey => Object.hasOwn(messages, key)

/**
 * The text of a key, its placeholders filled. What is put in is never searched for placeholders again, so a name or a
 * note that holds "{count}" shows as it was typed. A placeholder without a value stays as it is, and so does a key
 * that this build has no text for.
 */
export const t = <Key extends string>(
  key: Key extends MessageKey ? Key : NoText<Key>,
  ...[values]: Key extends MessageKey ? ValuesOf<Key> : []
): string => {
  const text = hasMessage(String(key)) ? messages[key as MessageKey] : String(key)
  const given: Record<string, string | number> = values ?? {}
  return text.replaceAll(/\{(\w+)\}/g, (placeholder, name: string) =>
    Object.hasOwn(given, name) ? String(given[name]) : placeholder,
  )
}
