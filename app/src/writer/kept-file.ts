import { mkdir, rename, writeFile } from 'node:fs/promises'
import path from 'node:path'

/** A small file that is only ever replaced as a whole: after a power cut it has the old text or the new one. */
export interface KeptFile {
  keep(text: string): void
  /** Settles once the newest text is on the disk, or could not be written. */
  written(): Promise<void>
}

/** Writes one text after another. Of those that come meanwhile, only the newest is written. */
export const openKeptFile = (file: string, partialEnding: string, failed: (error: unknown) => void): KeptFile => {
  const partial = `${file}${partialEnding}`
  let next: string | null = null
  let writing: Promise<void> | null = null

  const writeAll = async (): Promise<void> => {
    while (next !== null) {
      const text = next
      next = null
      try {
        await mkdir(path.dirname(file), { recursive: true })
        await writeFile(partial, text, { flush: true })
        await rename(partial, file)
      } catch (error) {
        failed(error)
      }
    }
    writing = null
  }

  return {
    keep: text => {
      next = text
      writing ??= writeAll()
    },
    written: async () => {
      await writing
    },
  }
}
