/**
 * The process that reads a workbook. It does so on a thread, whose memory can be limited in the installed program too. A thread
 * that runs out of memory may end its whole process, and this process does nothing else.
 */
import { createHash } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'
import { isMainThread, parentPort, Worker, workerData } from 'node:worker_threads'
import { IMPORT_BYTES_MAX } from '../../shared/opening-import.ts'
import type { FromReading } from './read-workbook.ts'

const MEMORY_MIB = 384
const ROWS_AT_ONCE = 250

const read = async (file: string, say: (said: FromReading) => void): Promise<void> => {
  const bytes = await bytesOf(file)
  if (typeof bytes === 'string') return say({ ok: false, failure: bytes })
  const { workbookRows } = await import('./workbook-rows.ts') // the thread alone needs it
  const read = await workbookRows(bytes)
  if (!read.ok) return say(read)
  for (let from = 0; from < read.rows.length; from += ROWS_AT_ONCE)
    say({ rows: read.rows.slice(from, from + ROWS_AT_ONCE) })
  say({ ok: true, file: createHash('sha256').update(bytes).digest('hex'), unread: read.unread })
}

const bytesOf = async (file: string): Promise<Buffer | 'tooBig' | 'unreadable'> => {
  try {
    const { size } = await stat(file)
    return size > IMPORT_BYTES_MAX ? 'tooBig' : await readFile(file)
  } catch {
    return 'unreadable'
  }
}

if (isMainThread) {
  process.once('disconnect', () => process.exit())
  let sent = Promise.resolve()
  const say = (said: FromReading) => {
    sent = new Promise(resolve => void process.send?.(said, () => resolve()))
  }
  const thread = new Worker(import.meta.filename, {
    workerData: process.argv[2],
    resourceLimits: { maxOldGenerationSizeMb: MEMORY_MIB },
  })
  thread.on('message', say)
  thread.once('error', error => {
    if (!('code' in error) || error.code !== 'ERR_WORKER_OUT_OF_MEMORY') throw error
    say({ ok: false, failure: 'tooBig' })
  })
  thread.once('exit', async () => {
    await sent
    process.disconnect()
  })
} else {
  await read(workerData, said => parentPort?.postMessage(said))
}
