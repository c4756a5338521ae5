/** A PNG picture of 256 by 256 as a Windows icon. */
export const iconFile = (png: Buffer): Buffer => {
  const head = Buffer.alloc(22)
  head.writeUInt16LE(1, 2) // it holds icons
  head.writeUInt16LE(1, 4) // one
  // Width and height stay 0, which means 256.
  head.writeUInt16LE(1, 10) // planes
  head.writeUInt16LE(32, 12) // bits a pixel
  head.writeUInt32LE(png.length, 14)
  head.writeUInt32LE(head.length, 18)
  return Buffer.concat([head, png])
}
