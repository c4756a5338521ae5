/**
 * Makes a workbook's cells say what they show, before the reader sees them: it takes every date for a day, also where only
 * its month is shown, and gives nothing for an error or for a date that no calendar has. An empty expiry or cost means that
 * it isn't known, so such a cell has to stay something.
 */
import type { ArchiveEntry } from './capped-archive.ts'

/** What a cell shows of its date. */
type Shown = 'day' | 'month' | 'dayWithoutYear' | 'noDate'

const DAY_MS = 86_400_000
/** In days: the first is day 0 for all dates from March 1900 on. */
const EPOCH = Date.UTC(1899, 11, 30) / DAY_MS
const EPOCH_1904 = Date.UTC(1904, 0, 1) / DAY_MS

/** The formats that every spreadsheet knows by their number alone. */
const KNOWN_FORMATS: Readonly<Record<number, Shown>> = {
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

export const withPlainCells = (entries: readonly ArchiveEntry[]): ArchiveEntry[] => {
  // Latin-1 keeps every byte as it is, and all that is looked for is ASCII.
  const textOf = (name: string) => entries.find(entry => entry.name === name)?.data.toString('latin1') ?? ''
  const shown = datesShown(textOf('xl/styles.xml'))
  const epoch = /\bdate1904\s*=\s*["'](1|true)["']/.test(textOf('xl/workbook.xml')) ? EPOCH_1904 : EPOCH
  return entries.map(entry => {
    if (!/^xl\/worksheets\/[^/]+\.xml$/.test(entry.name)) return entry
    return { name: entry.name, data: Buffer.from(plainSheet(entry.data.toString('latin1'), shown, epoch), 'latin1') }
  })
}

/** For each of the workbook's cell styles. */
const datesShown = (styles: string): (Shown | null)[] => {
  const formats = new Map<number, Shown | null>()
  for (const [tag] of styles.matchAll(/<(?:\w+:)?numFmt\s[^>]*>/g))
    formats.set(Number(attribute(tag, 'numFmtId')), shownBy(attribute(tag, 'formatCode') ?? ''))
  const cellStyles = /<(?:\w+:)?cellXfs\b[\s\S]*?<\/(?:\w+:)?cellXfs>/.exec(styles)?.[0] ?? ''
  return Array.from(cellStyles.matchAll(/<(?:\w+:)?xf\b[^>]*>/g), ([tag]) => {
    const format = Number(attribute(tag, 'numFmtId'))
    return formats.get(format) ?? KNOWN_FORMATS[format] ?? null
  })
}

const attribute = (tag: string, name: string): string | undefined =>
  new RegExp(`\\s${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`)
    .exec(tag)
    ?.slice(1)
    .find(value => value !== undefined)

/** Null for a format that shows no date. */
const shownBy = (formatCode: string): Shown | null => {
  const format = formatCode.replaceAll('&quot;', '"')
  if (/\[(h+|m+|s+)\]/i.test(format)) return 'noDate' // hours gone by
  const letters = format
    .replaceAll(/"[^"]*"|\\.|\[[^\]]*\]|[_*]./g, ' ') // texts, currencies, colours and blanks
    .split(';', 1)[0]!
    .toLowerCase()
  if (/[0#?]|general|@/.test(letters.replaceAll(/s\.0+/g, 's'))) return null
  const [day, year, month] = [/d/, /y/, /m/].map(letter => letter.test(letters))
  if (day) return year ? 'day' : 'dayWithoutYear'
  if (year) return month ? 'month' : 'noDate'
  return month || /[hs]/.test(letters) ? 'noDate' : null
}

const plainSheet = (xml: string, shown: readonly (Shown | null)[], epoch: number): string => {
  const prefix = /<(\w+:)?sheetData\b/.exec(xml)?.[1] ?? ''
  const opening = new RegExp(`<${prefix}c(?=[\\s/>])[^>]*>`, 'g')
  const closing = `</${prefix}c>`
  const written = new RegExp(`<${prefix}v(?:\\s[^>]*)?>([^<]*)</${prefix}v>`)
  const formula = `<${prefix}f`

  /** What the cell holds instead of what stands there; null where that is right as it is. */
  const plain = (type: string, style: string | undefined, inner: string): { type: string; value: string } | null => {
    const value = written.exec(inner)?.[1]
    // A formula that was never worked out has no value yet.
    if (!value) return inner.includes(formula) ? { type: 'str', value: '' } : null
    if (type === 'e') return { type: 'str', value }
    if (type !== 'n' && type !== 'd') return null
    const look = shown[Number(style ?? -1)] ?? (type === 'd' ? 'day' : null)
    const day = type === 'd' ? Date.parse(value) / DAY_MS : Number(value) + epoch
    if (Number.isNaN(day)) return null
    return look ? { type: 'str', value: dateText(day, look) ?? value } : { type, value }
  }

  const parts: string[] = []
  let from = 0
  for (let found = opening.exec(xml); found; found = opening.exec(xml)) {
    const [tag] = found
    const start = opening.lastIndex
    const isEmpty = tag.endsWith('/>') // it has a look, and nothing in it
    const end = isEmpty ? start : xml.indexOf(closing, start)
    if (end < 0) return xml // the reader finds it damaged
    const style = STYLE.exec(tag)?.[1]
    const type = TYPE.exec(tag)?.[1] ?? 'n'
    const said = isEmpty ? null : plain(type, style, xml.slice(start, end))
    if (isEmpty) {
      parts.push(xml.slice(from, found.index))
      from = start
    } else if (said) {
      const address = ADDRESS.exec(tag)?.[0] ?? ''
      parts.push(xml.slice(from, found.index))
      parts.push(`<${prefix}c${address} t="${said.type}"><${prefix}v>${said.value}</${prefix}v>`)
      from = end
    }
    opening.lastIndex = end
  }
  parts.push(xml.slice(from))
  return parts.join('')
}

const ADDRESS = /\sr\s*=\s*["'][^"']*["']/
const STYLE = /\ss\s*=\s*["'](\d+)["']/
const TYPE = /\st\s*=\s*["'](\w+)["']/

/** Null where there is no such date, or nobody can tell which one was meant. */
const dateText = (day: number, shown: Shown): string | null => {
  const date = new Date(Math.floor(day) * DAY_MS)
  const year = date.getUTCFullYear()
  if (shown === 'noDate' || !(year > 1900 && year < 10_000)) return null
  const text = date.toISOString()
  if (shown === 'dayWithoutYear') return `${Number(text.slice(8, 10))}-${MONTHS[date.getUTCMonth()]}`
  return text.slice(0, shown === 'month' ? 7 : 10)
}

const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec']
