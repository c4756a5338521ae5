/**
 * A backup is read again and proved on a thread of its own. That takes longer than writing it, and no sale has to wait for it.
 */
import path from 'node:path'
import { Worker } from 'node:worker_threads'
import type { Head } from '@corvessa/domain-core/signed'
import type { KeyRecord } from '@corvessa/sync'
import type { RecoveryRefusal } from '../../shared/backups.ts'
import type { Pharmacy } from './backup-file.ts'
import { RecoveryRefused } from './reading.ts'

export interface ToProve extends Pharmacy {
  file: string
  /** The keys by PC, to check each signature with; null when the log has checked them already. */
  keys: ReadonlyMap<string, KeyRecord | null> | null
}

export interface Proven {
  entries: number
  sales: number
  /** The newest entry of each PC, to be compared with the log's. Empty when signatures were checked. */
  newest: Head[]
}

export type Proof = Proven | { refused: RecoveryRefusal }

/** The thread's file lies beside this one. In the installed program both are JavaScript. */
const THREAD = path.join(import.meta.dirname, `proving-thread${path.extname(import.meta.filename)}`)

export const proveBackup = async (backup: ToProve, closing: AbortSignal): Promise<Proven> => {
  closing.throwIfAborted()
  const thread = new Worker(THREAD, { workerData: backup })
  const stop = () => void thread.terminate()
  closing.addEventListener('abort', stop)
  thread.once('exit', () => closing.removeEventListener('abort', stop))
  const proof = await new Promise<Proof>((resolve, reject) => {
    thread.once('message', resolve)
    thread.once('error', reject)
    thread.once('exit', code => reject(new Error(`The proof of a backup ended with ${code}.`)))
  })
  if ('refused' in proof) throw new RecoveryRefused(proof.refused)
  return proof
}
