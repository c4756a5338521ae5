/**
 * Everything the system says to people, in English: one table of dotted keys, one file a family. A family is a screen,
 * a flow or a part of the system; its file holds the texts that are shown by now.
 *
 * A counted text has two keys, one ending in "One" for exactly one, and the caller picks. Amounts, days, times and
 * counts are formatted before they are put in.
 */
import { accountForm } from './accountForm.ts'
import { addPharmacy } from './addPharmacy.ts'
import { adjust } from './adjust.ts'
import { app } from './app.ts'
import { approval } from './approval.ts'
import { asked } from './asked.ts'
import { backup } from './backup.ts'
import { basket } from './basket.ts'
import { batch } from './batch.ts'
import { buyer } from './buyer.ts'
import { cash } from './cash.ts'
import { change } from './change.ts'
import { choose } from './choose.ts'
import { credit } from './credit.ts'
import { creditScreen } from './creditScreen.ts'
import { csvExport } from './csvExport.ts'
import { date } from './date.ts'
import { dispensing } from './dispensing.ts'
import { done } from './done.ts'
import { drawer } from './drawer.ts'
import { duty } from './duty.ts'
import { entry } from './entry.ts'
import { error } from './error.ts'
import { groups } from './groups.ts'
import { heldEntries } from './heldEntries.ts'
import { help } from './help.ts'
import { openingImport } from './import.ts'
import { keys } from './keys.ts'
import { lanNote } from './lanNote.ts'
import { leave } from './leave.ts'
import { list } from './list.ts'
import { momo } from './momo.ts'
import { nav } from './nav.ts'
import { number } from './number.ts'
import { olderCopy } from './olderCopy.ts'
import { orders } from './orders.ts'
import { overLimit } from './overLimit.ts'
import { ownerSignIn } from './ownerSignIn.ts'
import { pairing } from './pairing.ts'
import { patients } from './patients.ts'
import { pay } from './pay.ts'
import { payout } from './payout.ts'
import { pcs } from './pcs.ts'
import { pharmacy } from './pharmacy.ts'
import { pharmacyAdded } from './pharmacyAdded.ts'
import { pin } from './pin.ts'
import { po } from './po.ts'
import { price } from './price.ts'
import { reason } from './reason.ts'
import { receipt } from './receipt.ts'
import { receipts } from './receipts.ts'
import { recovery } from './recovery.ts'
import { repayment } from './repayment.ts'
import { replace } from './replace.ts'
import { replacing } from './replacing.ts'
import { retired } from './retired.ts'
import { returnMismatch } from './returnMismatch.ts'
import { returns } from './returns.ts'
import { rx } from './rx.ts'
import { scan } from './scan.ts'
import { search } from './search.ts'
import { session } from './session.ts'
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
import { tag } from './tag.ts'
import { tax } from './tax.ts'
import { tiles } from './tiles.ts'
import { till } from './till.ts'
import { tillScreen } from './tillScreen.ts'
import { unseenReturn } from './unseenReturn.ts'
import { update } from './update.ts'
import { voiding } from './void.ts'
import { waiting } from './waiting.ts'
import { welcome } from './welcome.ts'

export const messages = {
  ...app,
  ...nav,
  ...error,
  ...list,
  ...approval,
  ...reason,
  ...session,
  ...signin,
  ...pin,
  ...change,
  ...setup,
  ...waiting,
  ...welcome,
  ...signup,
  ...ownerSignIn,
  ...choose,
  ...pharmacy,
  ...addPharmacy,
  ...pharmacyAdded,
  ...pairing,
  ...replace,
  ...staff,
  ...settings,
  ...date,
  ...till,
  ...drawer,
  ...tillScreen,
  ...pay,
  ...cash,
  ...momo,
  ...credit,
  ...overLimit,
  ...creditScreen,
  ...accountForm,
  ...repayment,
  ...adjust,
  ...supplierAdjust,
  ...entry,
  ...buyer,
  ...rx,
  ...basket,
  ...batch,
  ...search,
  ...scan,
  ...tiles,
  ...groups,
  ...start,
  ...price,
  ...asked,
  ...done,
  ...duty,
  ...dispensing,
  ...patients,
  ...leave,
  ...keys,
  ...stock,
  ...tag,
  ...voiding,
  ...payout,
  ...number,
  ...startup,
  ...pcs,
  ...olderCopy,
  ...backup,
  ...help,
  ...update,
  ...lanNote,
  ...heldEntries,
  ...replacing,
  ...retired,
  ...strip,
  ...orders,
  ...po,
  ...receipt,
  ...receipts,
  ...returns,
  ...returnMismatch,
  ...unseenReturn,
  ...tax,
  ...csvExport,
  ...recovery,
  ...openingImport,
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

export const hasMessage = (key: string): key is MessageKey => Object.hasOwn(messages, key)

/**
 * The text of a key, its placeholders filled. What is put in is never searched for placeholders again, so a name or a
 * note that holds "{count}" shows as it was typed. A placeholder without a value stays as it is, and so does a key
 * that this build has no text for.
 */
export const t = <Key extends MessageKey>(key: Key, ...[values]: ValuesOf<Key>): string => {
  const text: string = hasMessage(key) ? messages[key] : key
  const given: Record<string, string | number> = values ?? {}
  return text.replaceAll(/\{(\w+)\}/g, (placeholder, name: string) =>
    Object.hasOwn(given, name) ? String(given[name]) : placeholder,
  )
}
