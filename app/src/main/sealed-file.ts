/** A value in a file that only this user of this PC can read. */
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Sealer } from '@corvessa/shell'

export type TextSealer = Pick<Sealer, 'seal' | 'unseal'>

export const writeSealedFile = (file: string, sealer: TextSealer, value: unknown): void =>
  writeWhole(file, sealer.seal(JSON.stringify(value)))

/** A reader finds either all that the file held or all that it holds now, also after a power cut. */
export const writeWhole = (file: string, content: string | Uint8Array): void => {
  mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(`${file}.partial`, content, { flush: true })
  renameSync(`${file}.partial`, file)
}

/** Null when there is none, or none that can be read: for what can be had again. */
export const readSealedFile = (file: string, sealer: TextSealer): unknown => {
  try {
    return JSON.parse(sealer.unseal(readFileSync(file)))
  } catch {
    return null
  }
}

/** None only when there is no such file: one that can't be read now is not to be taken for none. */
export const bytesOf = (file: string): Buffer | null => {
  try {
    return readFileSync(file)
  } catch (error) {
    if (error instanceof Error && 'code' in error && error.code === 'ENOENT') return null
    throw error
  }
}
