/**
 * A document as a page, for printers that print only through their driver: a picture of the paper, line by line. It is as wide
 * as the paper and as long as it gets; the driver divides it into sheets.
 */
import { type Bitmap, rowBytes, toBase64 } from './bitmap.ts'
import { PAPER_LAYOUT, type Paper } from './papers.ts'
import type { PrintedItem, PrintedText } from './read-escpos.ts'

/** In millimetres: what a printer reaches of its paper. */
const PRINTABLE_WIDTH: Readonly<Record<Paper, number>> = { '80mm': 72, '58mm': 48 }

export const receiptHtml = (items: readonly PrintedItem[], paper: Paper): string => {
  const width = PRINTABLE_WIDTH[paper]
  // A monospaced letter is 0.6 of its font's size wide.
  const fontSize = (width / PAPER_LAYOUT[paper].columns / 0.6).toFixed(2)
  return `<!DOCTYPE html>
<html>
<head>
<meta charset="utf-8">
<title>Receipt</title>
<style>
@page { margin: 0 }
html, body { margin: 0; background: #fff; color: #000 }
body { width: ${width}mm; font: ${fontSize}mm/1.2 "Courier New", monospace }
div { white-space: pre; overflow: hidden }
img { display: block; width: 100%; image-rendering: pixelated }
</style>
</head>
<body>
${items.flatMap(blockOf).join('\n')}
</body>
</html>
`
}

const blockOf = (item: PrintedItem): string[] => {
  switch (item.kind) {
    case 'text':
      return [`<div style="${styleOf(item)}">${escapeHtml(item.text) || '&nbsp;'}</div>`]
    case 'image':
      return [`<div style="text-align:${item.align}"><img alt="" src="${bitmapDataUrl(item.bitmap)}"></div>`]
    case 'feed':
      return [`<div style="height:${item.lines}em"></div>`]
    default:
      return []
  }
}

const styleOf = ({ align, bold, width, height }: PrintedText): string =>
  [
    `text-align:${align}`,
    ...(bold ? ['font-weight:700'] : []),
    ...(width === 2 ? ['font-size:200%', 'letter-spacing:0'] : []),
    ...(height === 2 && width === 1 ? ['transform:scaleY(2)', 'transform-origin:top', 'margin-bottom:1em'] : []),
  ].join(';')

const escapeHtml = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;')

/** Where the rows begin in a BMP file of two colours. */
const BMP_HEAD = 62

/** As a BMP file, whose rows run from the bottom up and are filled to whole groups of four bytes. */
export const bitmapDataUrl = ({ width, height, data }: Bitmap): string => {
  const across = rowBytes(width)
  const stride = Math.ceil(across / 4) * 4
  const file = new Uint8Array(BMP_HEAD + stride * height)
  const head = new DataView(file.buffer)
  head.setUint16(0, 0x4d42, true) // "BM"
  head.setUint32(2, file.length, true)
  head.setUint32(10, BMP_HEAD, true)
  head.setUint32(14, 40, true) // the size of what describes the picture
  head.setInt32(18, width, true)
  head.setInt32(22, height, true)
  head.setUint16(26, 1, true)
  head.setUint16(28, 1, true) // one bit a dot
  head.setUint32(34, stride * height, true)
  head.setUint32(46, 2, true) // two colours: white, then black
  head.setUint32(54, 0x00ffffff, true)
  for (let row = 0; row < height; row++) {
    file.set(data.subarray(row * across, (row + 1) * across), BMP_HEAD + (height - 1 - row) * stride)
  }
  return `data:image/bmp;base64,${toBase64(file)}`
}
