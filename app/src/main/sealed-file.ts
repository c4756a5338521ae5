/** A value in a file that only this user of this PC can read. */
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Sealer } from '@corvessa/shell'

export type TextSealer = Pick<Sealer, 'seal' | 'unseal'>

export const writeSealedFile = (file: string, sealer: TextSealer, value: unknown): void =>
  writeWhole(file, sealer.seal(JSON.stringify(value)))

/** Writes a file so that a reader finds either the old content or the new one, whole, also after a power cut. */
export const writeWhole = (file: string, content: string | Uint8Array): void => {
  mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(`${file}.partial`, content, { flush: true })
  renameSync(`${file}.partial`, file)
}

/** The value in a sealed file; null when there is no file or it can't be read. Only for values that can be had again. */
export const readSealedFile = (file: string, sealer: TextSealer): unknown => {
  try {
    return JSON.parse(sealer.unseal(readFileSync(file)))
  } catch {
    return null
  }
}

/** The bytes of a file; null when there is no such file. Fails when it can't be read now: that must not count as no file. */
export const bytesOf = (file: string): Buffer | null => {
  try {
    return readFileSync(file)
  } catch (error) {
    if (error instanceof Error && 'code' in error && error.code === 'ENOENT') return null
    throw error
  }
}
