/** Builds a document. Every document is made of these few kinds of lines, on paper with a given number of columns. */
import { align, bold, LF, size } from './escpos.ts'
import { ascii, printable } from './printable.ts'

export interface PharmacyDetails {
  name: string | null
  address: string | null
  phone: string | null
}

/** The lines of a text at a width, none for an empty one. Spaces at its start indent each of them. */
export const wrap = (text: string, columns: number): string[] => {
  const line = printable(text)
  const indent = line.length - line.trimStart().length
  if (indent > 0 && indent < columns) {
    return wrap(line.slice(indent), columns - indent).map(rest => ' '.repeat(indent) + rest)
  }
  const lines: string[] = []
  let current = ''
  for (const word of line.split(/ +/)) {
    if (current !== '' && current.length + 1 + word.length <= columns) {
      current += ` ${word}`
      continue
    }
    if (current !== '') lines.push(current)
    current = word
    while (current.length > columns) {
      lines.push(current.slice(0, columns))
      current = current.slice(columns)
    }
  }
  return current === '' ? lines : [...lines, current]
}

export class Lines {
  readonly #columns: number
  readonly #bytes: number[] = []

  constructor(columns: number) {
    this.#columns = columns
  }

  raw(...commands: readonly number[][]): void {
    for (const command of commands) for (const byte of command) this.#bytes.push(byte)
  }

  #line(text: string): void {
    this.raw(ascii(text), [LF])
  }

  text(text: string): void {
    for (const line of wrap(text, this.#columns)) this.#line(line)
  }

  rule(): void {
    this.#line('-'.repeat(this.#columns))
  }

  /** One text at each edge; where they don't fit beside each other, the right one stands on a line of its own. */
  row(left: string, right: string): void {
    const [start, end] = [printable(left), printable(right)]
    const gap = this.#columns - start.length - end.length
    if (gap >= 1) {
      this.#line(start + ' '.repeat(gap) + end)
    } else {
      this.text(start)
      this.#line(end.padStart(this.#columns))
    }
  }

  /** Leaves what follows centred. */
  header({ name, address, phone }: PharmacyDetails, words: { phone(phone: string): string }): void {
    this.raw(align('center'))
    if (name) {
      const large = printable(name).length <= this.#columns / 2
      this.raw(bold(true), large ? size(2, 2) : size(1, 2))
      for (const line of wrap(name, large ? this.#columns / 2 : this.#columns)) this.#line(line)
      this.raw(size(1, 1), bold(false))
    }
    if (address) this.text(address)
    if (phone) this.text(words.phone(phone))
  }

  banner(word: string): void {
    this.raw(bold(true), size(2, 2))
    for (const line of wrap(word, this.#columns / 2)) this.#line(line)
    this.raw(size(1, 1), bold(false))
  }

  bytes(): Uint8Array {
    return Uint8Array.from(this.#bytes)
  }
}
