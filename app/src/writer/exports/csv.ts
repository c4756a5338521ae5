/**
 * Comma-separated files that every spreadsheet reads alike: money as plain numbers, and nothing that somebody typed becomes
 * a formula, or a cell or line of its own.
 */
export interface Column<Row> {
  title: string
  /** The cell as it is written: made by one of the functions below. */
  cell: (row: Row) => string
}

export const headingOf = <Row>(columns: readonly Column<Row>[]): string =>
  lineOf(columns.map(({ title }) => text(title)))

export const linesOf = <Row>(columns: readonly Column<Row>[], rows: readonly Row[]): string =>
  rows.map(row => lineOf(columns.map(({ cell }) => cell(row)))).join('')

const lineOf = (cells: readonly string[]) => `${cells.join(',')}\r\n`

export const text = (value: string | null | undefined): string => {
  const typed = value ?? ''
  const plain = /^[=+\-@\t\r]/.test(typed) ? `'${typed}` : typed
  return /[",\r\n]/.test(plain) ? `"${plain.replaceAll('"', '""')}"` : plain
}

export const whole = (value: number | null | undefined): string => String(value ?? '')

export type Money = (minorUnits: number | null | undefined) => string

export const moneyIn = (minorUnitsPerMajorUnit: number): Money => {
  const decimals = Math.round(Math.log10(minorUnitsPerMajorUnit))
  return minorUnits => {
    if (minorUnits === null || minorUnits === undefined) return ''
    const digits = String(Math.abs(minorUnits)).padStart(decimals + 1, '0')
    const point = digits.length - decimals
    return `${minorUnits < 0 ? '-' : ''}${digits.slice(0, point)}${decimals > 0 ? '.' : ''}${digits.slice(point)}`
  }
}
