/** A picture in black and white, as printers take it. Nothing here needs Node.js: the page shows these too. */
export interface Bitmap {
  /** In dots. */
  width: number
  height: number
  /** The rows from the top, each in whole bytes; the highest bit is the leftmost dot, and a set bit is black. */
  data: Uint8Array
}

export const rowBytes = (width: number): number => Math.ceil(width / 8)

const BASE64 = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/'

export const fromBase64 = (text: string): Uint8Array => {
  const digits = text.replace(/=+$/, '')
  const bytes = new Uint8Array(Math.floor((digits.length * 3) / 4))
  let bits = 0
  let place = 0
  for (const [index, digit] of [...digits].entries()) {
    const value = BASE64.indexOf(digit)
    if (value < 0) throw new Error(`Not base64: ${digit}`)
    bits = ((bits << 6) | value) & 0xffffff
    // Each digit but the first of four completes a byte.
    if (index % 4 > 0) bytes[place++] = bits >> (6 - 2 * (index % 4))
  }
  return bytes
}

export const toBase64 = (bytes: Uint8Array): string => {
  let text = ''
  for (let start = 0; start < bytes.length; start += 3) {
    const [first = 0, second = 0, third = 0] = bytes.subarray(start, start + 3)
    const bits = (first << 16) | (second << 8) | third
    for (const shift of [18, 12, 6, 0]) text += BASE64[(bits >> shift) & 63]
  }
  const missing = (3 - (bytes.length % 3)) % 3
  return text.slice(0, text.length - missing) + '='.repeat(missing)
}

export const bitmapFromBase64 = (width: number, height: number, text: string): Bitmap => {
  const data = fromBase64(text)
  const needed = rowBytes(width) * height
  if (data.length !== needed) throw new Error(`A ${width} × ${height} bitmap needs ${needed} bytes.`)
  return { width, height, data }
}
