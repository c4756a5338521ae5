import { expect, test } from 'vitest'
import { bitmapFromBase64, fromBase64, toBase64 } from './bitmap.ts'
import { PAPER_LAYOUT } from './papers.ts'
import { bitmapDataUrl, receiptHtml } from './receipt-html.ts'

const plain = { align: 'left', bold: false, width: 1, height: 1 } as const

test('a page shows what the paper would, and nothing of what the text may hold is markup', () => {
  const page = receiptHtml(
    [
      { kind: 'drawer', pin: 2 },
      { kind: 'text', text: '<b>A & "B"', ...plain },
      { kind: 'text', text: '', ...plain },
      { kind: 'cut' },
    ],
    '58mm',
  )
  const body = page.slice(page.indexOf('<body>'))
  expect(body.match(/<div.*<\/div>/g)).toEqual([
    '<div style="text-align:left">&lt;b&gt;A &amp; &quot;B&quot;</div>',
    '<div style="text-align:left">&nbsp;</div>',
  ])
  expect(page).toContain('body { width: 48mm; font: 2.50mm/1.2 ')
})

test('a picture becomes a BMP file, its rows from the bottom up in fours of bytes', () => {
  const bitmap = bitmapFromBase64(10, 2, toBase64(Uint8Array.of(0xff, 0xc0, 0x80, 0x40)))
  const [head, file = ''] = bitmapDataUrl(bitmap).split(',')
  expect(head).toBe('data:image/bmp;base64')
  expect(Buffer.from(file, 'base64').subarray(54).toString('hex')).toBe('ffffff000000000080400000ffc00000')
  const sizes = [PAPER_LAYOUT['58mm'], PAPER_LAYOUT['80mm']].map(({ footer }) => {
    const bytes = fromBase64(bitmapDataUrl(footer).split(',')[1] ?? '')
    return [bytes.length, Buffer.from(bytes).readUInt32LE(2)]
  })
  expect(sizes).toEqual([
    [2270, 2270],
    [4670, 4670],
  ])
})

test('base64 that is none, or of another size, is refused', () => {
  expect(() => fromBase64('AA*A')).toThrow('Not base64: *')
  expect(() => bitmapFromBase64(10, 2, 'AAAA')).toThrow('A 10 × 2 bitmap needs 4 bytes.')
  for (const text of ['', 'f', 'fo', 'foo', 'foob']) {
    expect(toBase64(Buffer.from(text))).toBe(btoa(text))
    expect(fromBase64(btoa(text))).toEqual(new Uint8Array(Buffer.from(text)))
  }
})
