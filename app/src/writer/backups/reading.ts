import type { RecoveryRefusal } from '../../shared/backups.ts'

/** Entries read from a file, before any of them was checked. */
export interface Reading {
  /** How many entries the file says it has; null when it doesn't say. */
  total: number | null
  /** The PC that they come from. */
  deviceId: string | null
  /** Can be read once only. */
  batches: AsyncIterable<unknown[]>
  /** Whether some of them could not be read. */
  partly(): boolean
  close(): Promise<void>
}

export class RecoveryRefused extends Error {
  override readonly name = 'RecoveryRefused'
  readonly reason: RecoveryRefusal

  constructor(reason: RecoveryRefusal) {
    super(`Not recovered: ${reason}`)
    this.reason = reason
  }
}
