import { parentPort, workerData } from 'node:worker_threads'
import { readOwnBackup } from './own-backup-check.ts'
import type { Proof, ToProve } from './proving.ts'
import { RecoveryRefused } from './reading.ts'
import { checkBackup } from './taking-entries.ts'

const prove = async ({ file, keys, ...pharmacy }: ToProve): Promise<Proof> => {
  try {
    if (!keys) return await readOwnBackup(file, pharmacy)
    return { ...(await checkBackup(file, pharmacy, { keyOf: pc => keys.get(pc) ?? null })), newest: [] }
  } catch (error) {
    if (error instanceof RecoveryRefused) return { refused: error.reason }
    throw error
  }
}

parentPort?.postMessage(await prove(workerData))
