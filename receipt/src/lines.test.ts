import { expect, test } from 'vitest'
import { amount, percent } from './amounts.ts'
import { Lines, wrap } from './lines.ts'
import { printable } from './printable.ts'
import { type PrintedItem, readEscPos } from './read-escpos.ts'

test.each([
  ['Café Zoë', 'Cafe Zoe'],
  ['₵5 → 😀', 'GHS5 ? ?'],
  ['Ɔpoku, Ɛdwɔ\u0301a, Aŋlɔ, ƒo, Ɖeɖe, ɣe, Ʋuʋu', 'Opoku, Edwoa, Anlo, fo, Dede, ge, Vuvu'],
  ['“Kofi’s”… 2 × 5 – ß\u00a0Æ', '"Kofi\'s"... 2 x 5 - ss AE'],
  ['50 µg', '50 mcg'],
  ['2½ mg, ¼ or ¾ of Panadol® Extra™ below 25°C', '2 1/2 mg, 1/4 or 3/4 of Panadol Extra below 25 C'],
  ['Amoxicillin 500\r\n2 boxes\tsoon\u0007', 'Amoxicillin 500 2 boxes soon'],
])('%j prints as %j', (text, printed) => expect(printable(text)).toBe(printed))

test.each([
  [10, 'a word of it', ['a word of', 'it']],
  [10, 'ab 0123456789012 next', ['ab', '0123456789', '012 next']],
  [10, '  a long indented text', ['  a long', '  indented', '  text']],
  [4, '      far in', ['far', 'in']],
  [10, '   ', []],
])('%i columns wrap %j', (columns, text, lines) => expect(wrap(text, columns)).toEqual(lines))

const printed = (write: (lines: Lines) => void, columns = 16): string[] => {
  const lines = new Lines(columns)
  write(lines)
  return readEscPos(lines.bytes()).map(item => (item.kind === 'text' ? item.text : item.kind))
}

test('a row keeps its ends at the edges, on two lines where they do not fit on one', () => {
  expect(printed(lines => lines.row('Paracetamol', '7.00'))).toEqual(['Paracetamol 7.00'])
  expect(printed(lines => lines.row('Paracetamols', '7.00'))).toEqual(['Paracetamols', '            7.00'])
})

test.each([
  ['Adom Health Care', { width: 2, height: 2 }],
  ['Adom Health Cares', { width: 1, height: 2 }],
])('the name %s is as large as the paper allows', (name, size) => {
  const lines = new Lines(32)
  lines.header({ name, address: null, phone: null }, { phone: phone => phone })
  expect(readEscPos(lines.bytes())).toMatchObject([{ text: name, bold: true, align: 'center', ...size }])
})

test('amounts and rates', () => {
  const cedis = { minorUnitsPerMajorUnit: 100 }
  expect([0, 5, 123456789, -250].map(minor => amount(minor, cedis))).toEqual(['0.00', '0.05', '1,234,567.89', '-2.50'])
  expect(amount(1500, { minorUnitsPerMajorUnit: 1 })).toBe('1,500')
  expect([1, 250, 1234, 1500, 0].map(percent)).toEqual(['0.01%', '2.5%', '12.34%', '15%', '0%'])
})

const plain = { align: 'left', bold: false, width: 1, height: 1 }
const text = (text: string, style: object = {}) => ({ kind: 'text', text, ...plain, ...style })

test.each<[string, number[], unknown[]]>([
  [
    'a style that changed in a line holds for all of it',
    [65, 27, 69, 1, 66, 10, 10],
    [text('AB', { bold: true }), text('', { bold: true })],
  ],
  ['sizes', [29, 33, 0x11, 65, 10, 29, 33, 0x22, 65], [text('A', { width: 2, height: 2 }), text('A')]],
  ['a reset', [27, 97, 2, 65, 10, 27, 64, 66, 10], [text('A', { align: 'right' }), text('B')]],
  ['cuts, with and without a feed', [29, 86, 66, 0, 29, 86, 1], [{ kind: 'cut' }, { kind: 'cut' }]],
  [
    'drawers and a feed',
    [27, 112, 1, 25, 250, 27, 112, 0, 25, 250, 27, 100, 3],
    [
      { kind: 'drawer', pin: 5 },
      { kind: 'drawer', pin: 2 },
      { kind: 'feed', lines: 3 },
    ],
  ],
  [
    'a picture',
    [29, 118, 48, 0, 2, 0, 1, 0, 0xff, 0x80],
    [{ kind: 'image', align: 'left', bitmap: { width: 16, height: 1, data: Uint8Array.of(0xff, 0x80) } }],
  ],
])('read back: %s', (_, bytes, items) => expect(readEscPos(Uint8Array.from(bytes))).toEqual(items as PrintedItem[]))

test.each([
  [[9], 'Byte 9 is not sent.'],
  [[27, 116], 'ESC 74 is not sent.'],
  [[29, 40], 'GS 28 is not sent.'],
  [[29, 118, 49], 'Only GS v 0 is sent.'],
  [[27, 97], 'The bytes end inside a command.'],
  [[29, 118, 48, 0, 2, 0, 1, 0, 1], 'The bytes end inside a bitmap.'],
])('what no document sends is not read: %j', (bytes, refusal) =>
  expect(() => readEscPos(Uint8Array.from(bytes))).toThrow(refusal),
)
