/** Updates that this PC refused, until the cloud has been told. Kept in a file, as well as that goes. */
import { readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { parseVersion, UPDATE_REFUSAL_REASONS, type UpdateRefusalReason } from '@corvessa/cloud'

export interface UpdateRefusal {
  version: string
  reason: UpdateRefusalReason
}

export interface RefusalNote {
  load(): UpdateRefusal[]
  save(refusals: readonly UpdateRefusal[]): void
}

const MAX_NOTE_BYTES = 4096

export const refusalNoteAt = (file: string): RefusalNote => ({
  load: () => {
    try {
      if (statSync(file).size > MAX_NOTE_BYTES) return []
      const noted: unknown = JSON.parse(readFileSync(file, 'utf8'))
      return [noted].flat().flatMap(value => refusalOf(value) ?? [])
    } catch {
      return []
    }
  },
  save: refusals => {
    try {
      if (refusals.length === 0) return rmSync(file, { force: true })
      writeFileSync(`${file}.partial`, JSON.stringify(refusals))
      renameSync(`${file}.partial`, file)
    } catch {} // they are still told in this run
  },
})

const refusalOf = (value: unknown): UpdateRefusal | null => {
  const { version, reason: given } = (value ?? {}) as Partial<Record<string, unknown>>
  const reason = UPDATE_REFUSAL_REASONS.find(known => known === given)
  return typeof version === 'string' && parseVersion(version) && reason ? { version, reason } : null
}
