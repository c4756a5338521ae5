/** Reads a document's bytes back into what they put on the paper. Anything that no document sends is refused. */
import type { Bitmap } from './bitmap.ts'
import { ALIGNS, type Align, type DrawerPin, ESC, GS, LF } from './escpos.ts'

interface Style {
  align: Align
  bold: boolean
  width: 1 | 2
  height: 1 | 2
}

export type PrintedText = { kind: 'text'; text: string } & Style

export type PrintedItem =
  | PrintedText
  | { kind: 'feed'; lines: number }
  | { kind: 'drawer'; pin: DrawerPin }
  | { kind: 'cut' }
  | { kind: 'image'; align: Align; bitmap: Bitmap }

const PLAIN: Style = { align: 'left', bold: false, width: 1, height: 1 }

export const readEscPos = (bytes: Uint8Array): PrintedItem[] => {
  const items: PrintedItem[] = []
  let place = 0
  /** The style at the end of a line counts for the whole line. */
  let style = PLAIN
  let text = ''

  const next = (): number => {
    const byte = bytes[place++]
    if (byte === undefined) throw new Error('The bytes end inside a command.')
    return byte
  }
  const nextPair = () => next() + next() * 256
  const endLine = () => {
    items.push({ kind: 'text', text, ...style })
    text = ''
  }

  const escapes: Record<number, () => void> = {
    64: () => {
      style = PLAIN
    },
    97: () => {
      style = { ...style, align: ALIGNS[next()] ?? 'left' }
    },
    69: () => {
      style = { ...style, bold: next() !== 0 }
    },
    100: () => items.push({ kind: 'feed', lines: next() }),
    112: () => {
      const pin = next() === 0 ? 2 : 5
      nextPair() // how long the pulse and the rest last
      items.push({ kind: 'drawer', pin })
    },
  }

  const groups: Record<number, () => void> = {
    33: () => {
      const times = next()
      style = { ...style, width: times >> 4 === 1 ? 2 : 1, height: (times & 15) === 1 ? 2 : 1 }
    },
    86: () => {
      const how = next()
      if (how === 65 || how === 66) next()
      items.push({ kind: 'cut' })
    },
    118: () => {
      if (next() !== 0x30) throw new Error('Only GS v 0 is sent.')
      next()
      const [across, height] = [nextPair(), nextPair()]
      const data = bytes.slice(place, place + across * height)
      if (data.length < across * height) throw new Error('The bytes end inside a bitmap.')
      place += data.length
      items.push({ kind: 'image', align: style.align, bitmap: { width: across * 8, height, data } })
    },
  }

  const run = (name: string, commands: Record<number, () => void>) => {
    const command = next()
    const read = commands[command]
    if (!read) throw new Error(`${name} ${command.toString(16)} is not sent.`)
    read()
  }

  while (place < bytes.length) {
    const byte = next()
    if (byte === LF) endLine()
    else if (byte >= 0x20 && byte <= 0x7e) text += String.fromCharCode(byte)
    else if (byte === ESC) run('ESC', escapes)
    else if (byte === GS) run('GS', groups)
    else throw new Error(`Byte ${byte.toString(16)} is not sent.`)
  }
  if (text !== '') endLine()
  return items
}
