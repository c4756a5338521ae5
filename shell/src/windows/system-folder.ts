/*
 * Asks Windows for the path of its system folder. The buffer holds 512 characters; for a longer
 * path Windows answers the size it needs, so 512 and above is refused like 0.
 */
import koffi from 'koffi'

const getSystemDirectory = koffi
  .load('kernel32.dll')
  .func('uint32 __stdcall GetSystemDirectoryW(void *buffer, uint32 characters)')

export const systemFolder = (): string => {
  const buffer = Buffer.alloc(1_024)
  const length: number = getSystemDirectory(buffer, 512)
  if (length === 0 || length >= 512) throw new Error("Windows didn't say where its system folder is")
  // The length leaves out the closing null: 19 characters are 38 bytes.
  return buffer.toString('utf16le', 0, length * 2)
}
