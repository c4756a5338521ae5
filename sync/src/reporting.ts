import type { EntryLog, Evidence, Report } from '@corvessa/domain-core/signed'
import type { Signer } from './ed25519.ts'
import type { Peer } from './peer.ts'
import { MAX_REPORTS, reportItem } from './protocol.ts'
import { reportText, verifyReport } from './signed-reports.ts'
import type { VerifyContext } from './verify-entries.ts'

export interface Reporting {
  /** The corrected time. */
  now(): number
  signer: Signer
}

export interface ReportsOptions extends Omit<VerifyContext, 'store'> {
  id: string
  store: Pick<EntryLog, 'heads' | 'reports' | 'noteReports'>
  reporting?: Reporting
}

export type Reports = ReturnType<typeof openReports>

export const openReports = (options: ReportsOptions) => {
  const { id, store, reporting, pharmacyId, hasher } = options

  const check = async (reports: readonly Report[]) => {
    const genuine: Report[] = []
    const forged: Report[] = []
    for (const report of reports) {
      const problem = await verifyReport(report, options)
      if (problem === null) genuine.push(report)
      else if (problem === 'badSignature') forged.push(report)
    }
    return { genuine, forged }
  }

  return {
    check,

    /** Makes this PC's own report. Answers whether it is newer than the last one. */
    noteOwn: async (): Promise<boolean> => {
      if (!reporting) return false
      // The time is read first: whatever is recorded in between is then later than the report.
      const at = reporting.now()
      const own = (await store.heads()).find(({ deviceId }) => deviceId === id)
      const report = { deviceId: id, sequence: own?.sequence ?? 0, at }
      const signature = reporting.signer.sign(hasher.hash(reportText(pharmacyId, report)))
      return store.noteReports([{ ...report, signature }])
    },

    /** Sends a peer all reports whose signatures can still be checked. */
    tell: async (peer: Peer): Promise<void> => {
      const { genuine } = await check(await store.reports())
      for (let at = 0; at < genuine.length; at += MAX_REPORTS) {
        peer.send({ kind: 'reports', reports: genuine.slice(at, at + MAX_REPORTS).map(reportItem) })
      }
    },
  }
}

export const evidenceOfForged = ({ deviceId, sequence }: Report, from: string, at: number): Evidence => ({
  against: 'peer',
  deviceId,
  reason: 'forgedReport',
  entryId: null,
  sequence,
  otherDeviceId: null,
  from,
  at,
})
