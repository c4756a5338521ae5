/**
 * Turns a workbook's dates, percentages and errors into the text that their cells show, before the library reads them. The
 * library takes every date for a day, also where only its month is shown, and gives nothing for an error or an impossible date.
 * But an empty expiry or cost means that it isn't known, so such a cell has to keep some text. The strength "1%" it takes for
 * 0.01.
 */
import type { ArchiveEntry } from './capped-archive.ts'

/** What a cell shows of its number. */
type Shown = 'day' | 'month' | 'dayWithoutYear' | 'noDate' | 'percent'

const DAY_MS = 86_400_000
/** Day 0 of a workbook's dates, in days since 1970. The first holds for all dates from March 1900 on. */
const EPOCH = Date.UTC(1899, 11, 30) / DAY_MS
const EPOCH_1904 = Date.UTC(1904, 0, 1) / DAY_MS

/** The formats that every spreadsheet knows by their number alone. */
const KNOWN_FORMATS: Readonly<Record<number, Shown>> = {
  9: 'percent',
  10: 'percent',
  14: 'day',
  15: 'day',
  16: 'dayWithoutYear',
  17: 'month',
  18: 'noDate',
  19: 'noDate',
  20: 'noDate',
  21: 'noDate',
  22: 'day',
  45: 'noDate',
  46: 'noDate',
  47: 'noDate',
}

const FORMAT_LENGTH_MAX = 500

export const withPlainCells = (entries: readonly ArchiveEntry[]): ArchiveEntry[] => {
  const [workbook, styles] = ['xl/workbook.xml', STYLES].map(name => {
    const entry = entries.find(entry => entry.name === name)
    return entry ? textOf(entry) : ''
  })
  const shown = shownByStyles(styles!)
  const epoch = /\bdate1904\s*=\s*["'](1|true)["']/.test(workbook!) ? EPOCH_1904 : EPOCH
  return entries.map(entry => {
    const { name } = entry
    if (SHEET.test(name)) return { name, data: bytesOf(plainSheet(textOf(entry), shown, epoch)) }
    // All dates are texts by now. Without the formats, the library takes no other number for a date.
    if (name === STYLES)
      return { name, data: bytesOf(styles!.replaceAll(/\snumFmtId\s*=\s*["']\d+["']/g, ' numFmtId="0"')) }
    return entry
  })
}

const STYLES = 'xl/styles.xml'
const SHEET = /^xl\/worksheets\/[^/]+\.xml$/

/** Latin-1 keeps every byte as it is, and all that is looked for is ASCII. */
const textOf = ({ data }: ArchiveEntry): string => data.toString('latin1')
const bytesOf = (text: string): Buffer => Buffer.from(text, 'latin1')

/** What each of the workbook's cell styles shows; null for a plain number. */
const shownByStyles = (styles: string): (Shown | null)[] => {
  const formats = new Map<number, Shown | null>()
  for (const [tag] of styles.matchAll(/<(?:\w+:)?numFmt\s[^<>]*>/g))
    formats.set(
      Number(attribute(tag, 'numFmtId')),
      shownBy(attribute(tag, 'formatCode')?.slice(0, FORMAT_LENGTH_MAX) ?? ''),
    )
  const cellStyles = styles.slice(styles.search(/<(?:\w+:)?cellXfs\b/), styles.search(/<\/(?:\w+:)?cellXfs\b/))
  return Array.from(cellStyles.matchAll(/<(?:\w+:)?xf\b[^<>]*>/g), ([tag]) => {
    const format = Number(attribute(tag, 'numFmtId'))
    return formats.get(format) ?? KNOWN_FORMATS[format] ?? null
  })
}

const attribute = (tag: string, name: string): string | undefined =>
  new RegExp(`\\s${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`)
    .exec(tag)
    ?.slice(1)
    .find(value => value !== undefined)

/** What a number format shows; null for a plain number. */
const shownBy = (formatCode: string): Shown | null => {
  const format = formatCode.replaceAll('&quot;', '"')
  if (/\[(h+|m+|s+)\]/i.test(format)) return 'noDate' // hours gone by
  const letters = format
    .replaceAll(/"[^"]*"|\\.|\[[^\]]*\]|[_*]./g, ' ') // texts, currencies, colours and blanks
    .split(';', 1)[0]!
    .toLowerCase()
  if (letters.includes('%')) return 'percent'
  if (/[0#?]|general|@/.test(letters.replaceAll(/s\.0+/g, 's'))) return null
  const [day, year, month] = [/d/, /y/, /m/].map(letter => letter.test(letters))
  if (day) return year ? 'day' : 'dayWithoutYear'
  if (year) return month ? 'month' : 'noDate'
  return month || /[hs]/.test(letters) ? 'noDate' : null
}

const plainSheet = (xml: string, shown: readonly (Shown | null)[], epoch: number): string => {
  const prefix = /<(\w+:)?sheetData\b/.exec(xml)?.[1] ?? ''
  const opening = new RegExp(`<${prefix}c\\s[^<>]*>`, 'g')
  const closing = `</${prefix}c>`
  const written = new RegExp(`<${prefix}v(?:\\s[^<>]*)?>([^<]*)</${prefix}v>`)
  const parts: string[] = []
  let from = 0
  for (let found = opening.exec(xml); found; found = opening.exec(xml)) {
    const [tag] = found
    const type = TYPE.exec(tag)?.[1] ?? 'n'
    const look = shown[Number(STYLE.exec(tag)?.[1] ?? -1)] ?? (type === 'n' ? null : 'day')
    if (!look || type === 's' || type === 'inlineStr' || tag.endsWith('/>')) continue
    const end = xml.indexOf(closing, opening.lastIndex)
    if (end < 0) return xml // the library finds it damaged
    const value = written.exec(xml.slice(opening.lastIndex, end))?.[1]
    const text = value ? textShown(type, value, look, epoch) : '' // a formula that was never worked out has no value yet
    if (text !== null) {
      const address = ADDRESS.exec(tag)?.[0] ?? ''
      parts.push(xml.slice(from, found.index), `<${prefix}c${address} t="str"><${prefix}v>${text}</${prefix}v>`)
      from = end
    }
    opening.lastIndex = end
  }
  return parts.join('') + xml.slice(from)
}

const ADDRESS = /\sr\s*=\s*["'][^"']*["']/
const STYLE = /\ss\s*=\s*["'](\d+)["']/
const TYPE = /\st\s*=\s*["'](\w+)["']/

/** The text to put into a cell; null for a cell that is left to the library. */
const textShown = (type: string, value: string, look: Shown, epoch: number): string | null => {
  if (type === 'e') return value
  if (type !== 'n' && type !== 'd') return null
  if (look === 'percent') return percentText(Number(value))
  const day = type === 'd' ? Date.parse(value) / DAY_MS : Number(value) + epoch
  return Number.isNaN(day) ? null : (dateText(day, look) ?? value)
}

const percentText = (share: number): string | null =>
  Number.isNaN(share) ? null : `${Number((share * 100).toFixed(6))}%`

/** A date as its cell shows it; null when there is no such date, or nobody can tell which one was meant. */
const dateText = (day: number, shown: Exclude<Shown, 'percent'>): string | null => {
  const date = new Date(Math.floor(day) * DAY_MS)
  const year = date.getUTCFullYear()
  if (shown === 'noDate' || !(year > 1900 && year < 10_000)) return null
  const text = date.toISOString()
  if (shown === 'dayWithoutYear') return `${Number(text.slice(8, 10))}-${MONTHS[date.getUTCMonth()]}`
  // A typed "03/2027" is kept as its first day. Any other day was typed or worked out, and is only hidden.
  return text.slice(0, shown === 'month' && date.getUTCDate() === 1 ? 7 : 10)
}

const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec']
