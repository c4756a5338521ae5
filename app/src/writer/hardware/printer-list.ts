/** The list of the system's printers from which an Owner picks one. Those that look like receipt printers come first. */
import { DomainError, type ListPage } from '@corvessa/domain-core'
import type { InstalledPrinter } from '@corvessa/shell/system'
import { type ListedPrinter, PRINTER_FILTERS, PRINTER_SORTS, type PrintersQuestion } from '../../shared/hardware.ts'

const RECEIPT_NAME = /\b(pos|receipt|thermal|xprinter|80mm|58mm|80|58)\b|\b(xp|tm|rp|pos)-/i

const KEPT: Record<(typeof PRINTER_FILTERS)[number], (printer: ListedPrinter) => boolean> = {
  all: () => true,
  receipt: printer => printer.receipt,
  usb: ({ port }) => /^usb/i.test(port),
  network: ({ port, network }) => network || /^(ip_|wsd|tcp)/i.test(port),
}

const byName = new Intl.Collator('en', { sensitivity: 'base' })

export const listPrinters = (
  installed: readonly InstalledPrinter[],
  { filter, sort, text, after, limit }: PrintersQuestion,
): ListPage<ListedPrinter> => {
  const isKept = KEPT[oneOf(PRINTER_FILTERS, filter, 'all')]
  const likelyFirst = oneOf(PRINTER_SORTS, sort, 'likely') === 'likely'
  const words = typeof text === 'string' ? text.toLowerCase().split(/\s+/) : []
  const found = installed
    .map(printer => ({ ...printer, receipt: RECEIPT_NAME.test(printer.name) }))
    .filter(printer => isKept(printer) && words.every(word => printer.name.toLowerCase().includes(word)))
    .sort((a, b) => (likelyFirst ? Number(b.receipt) - Number(a.receipt) : 0) || byName.compare(a.name, b.name))

  const from = Math.min(wholeNumber(after) ?? 0, found.length)
  const size = limit === undefined || limit === null ? 30 : Math.min(Math.max(wholeNumber(limit) ?? 1, 1), 200)
  const next = from + size
  return { rows: found.slice(from, next), next: next < found.length ? String(next) : null, total: found.length }
}

const oneOf = <Choice extends string>(choices: readonly Choice[], given: unknown, usual: Choice): Choice => {
  const chosen = choices.find(choice => choice === (given ?? usual))
  if (chosen === undefined) throw new DomainError('invalidFilter', `Not one of ${choices.join(', ')}.`)
  return chosen
}

const wholeNumber = (given: unknown): number | null => {
  const number = Number(given)
  return Number.isInteger(number) && number >= 0 ? number : null
}
