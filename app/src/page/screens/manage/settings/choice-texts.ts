/** The names of the choices among the settings. */
import type { PlainMessageKey } from '../../../../shared/texts/index.ts'
import type { AnswerOf } from '../../../kit/clients/writer-client.ts'

/**
 * Taken from the answer to the query, so the tables below follow the settings as they are read.
 */
export type PharmacySettings = AnswerOf<'pharmacySettings'>

/**
 * Requires a name and a help text for each value, so a value added to a setting doesn't compile
 * until it has both.
 */
type ChoiceTexts<Value extends string> = Record<Value, { name: PlainMessageKey; help: PlainMessageKey }>

export const PAYMENT_LAYOUT_TEXTS: ChoiceTexts<PharmacySettings['paymentLayout']> = {
  drawer: { name: 'settings.layoutDrawer', help: 'settings.layoutDrawerHelp' },
  inline: { name: 'settings.layoutInline', help: 'settings.layoutInlineHelp' },
}

export const RECEIPT_PRINTING_TEXTS: ChoiceTexts<PharmacySettings['receiptPrinting']> = {
  asked: { name: 'settings.printAsked', help: 'settings.printAskedHelp' },
  always: { name: 'settings.printAlways', help: 'settings.printAlwaysHelp' },
}

/**
 * Object.keys gives plain strings, hence the cast. The choices come in the order in which the
 * table lists them.
 */
export const choicesOf = <Value extends string>(texts: ChoiceTexts<Value>) => Object.keys(texts) as Value[]
