import { open, rename, rm } from 'node:fs/promises'
import { DomainError } from '@corvessa/domain-core'

/** What Windows says when another program holds the file, as Excel does for as long as it shows it. */
const HELD: readonly unknown[] = ['EPERM', 'EBUSY', 'EACCES']

/**
 * Writes a file piece by piece. It takes its name once it is whole, on the disk and checked: whatever fails before, one of
 * that name stays as it was, and nothing is left beside it.
 */
export const writeWhole = async (
  file: string,
  partialEnding: string,
  write: (append: (piece: string | Uint8Array) => Promise<void>) => Promise<void>,
  check?: (written: string) => Promise<void>,
): Promise<void> => {
  const partial = `${file}${partialEnding}`
  try {
    const written = await open(partial, 'w')
    try {
      await write(piece => written.appendFile(piece))
      await written.sync()
    } finally {
      await written.close()
    }
    await check?.(partial)
    await rename(partial, file).catch(error => {
      throw HELD.includes(error.code) ? new DomainError('fileHeld', 'Another program has that file open.') : error
    })
  } catch (error) {
    await rm(partial, { force: true }).catch(() => {})
    throw error
  }
}
