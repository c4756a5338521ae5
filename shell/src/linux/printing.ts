/** CUPS, in place of Windows' spooler: for development on Linux. */
import { execFile, spawn } from 'node:child_process'
import { promisify } from 'node:util'
import type { InstalledPrinter, JobState } from '../system.ts'

const run = promisify(execFile)

export const printers = async (): Promise<InstalledPrinter[]> => {
  const names = (await run('lpstat', ['-e'])).stdout.split('\n').filter(name => name !== '')
  const chosen = (await run('lpstat', ['-d'])).stdout.trim()
  return names.map(name => ({ name, port: '', isDefault: chosen.endsWith(`: ${name}`), network: false }))
}

const print = (options: string[], bytes: Uint8Array): Promise<void> =>
  new Promise((resolve, reject) => {
    const lp = spawn('lp', options, { stdio: ['pipe', 'ignore', 'pipe'] })
    let said = ''
    lp.stderr.on('data', (text: Buffer) => {
      said += text
    })
    lp.once('error', reject)
    lp.once('close', code => (code === 0 ? resolve() : reject(new Error(said.trim()))))
    lp.stdin.on('error', () => {}) // lp ended before it took everything: its exit says why
    lp.stdin.end(bytes)
  })

export const printPdf = ({ printer, title, pdf }: { printer: string; title: string; pdf: Uint8Array }) =>
  print(['-d', printer, '-t', title], pdf)

export const printRaw = async (printer: string, documentName: string, bytes: Uint8Array): Promise<null> => {
  await print(['-d', printer, '-t', documentName, '-o', 'raw'], bytes)
  return null
}

/** Here a job has no number by which to ask for it, or to take it back. */
export const jobState = async (): Promise<JobState> => 'gone'
export const takeJobBack = async (): Promise<boolean> => false
