/*
 * Holds the entries of each PC as a chain in memory, next to the newest report of each PC and the
 * evidence that was found. The store is what a sync node reads and writes through, and the other
 * methods answer questions from the same maps and list.
 */
import type { Entry, EntryLog, Evidence, Report } from '@corvessa/domain-core/signed'

export type CloudLog = ReturnType<typeof openCloudLog>

/** The entries of one pharmacy's PCs, in memory. Only what was verified comes here. */
export const openCloudLog = () => {
  const chains = new Map<string, Entry[]>()
  const reports = new Map<string, Report>()
  const evidence: Evidence[] = []

  const newestOf = (deviceId: string): Entry | undefined => chains.get(deviceId)?.at(-1)

  const store: EntryLog = {
    heads: async () => [...chains.keys()].sort().flatMap(deviceId => newestOf(deviceId) ?? []),
    // Sequences start at 1 without gaps, so sequence n lies at index n - 1. After 3 with a limit
    // of 2, this gives 4 and 5.
    read: async (deviceId, after, limit) => chains.get(deviceId)?.slice(after, after + limit) ?? [],
    receive: async entries => {
      for (const entry of entries) {
        const chain = chains.get(entry.deviceId) ?? []
        // Takes only the next entry of the chain. One that is already held is passed over, and so
        // is one beyond a gap, which must be sent again once the gap is filled.
        if (entry.sequence !== chain.length + 1) continue
        chain.push(entry)
        chains.set(entry.deviceId, chain)
      }
    },
    reports: async () => [...reports.values()],
    noteReports: async told => {
      // If sequence 7 at time 50 is kept, then 8 is newer at any time, but another 7 only when its
      // time is after 50.
      const newer = told.filter(({ deviceId, sequence, at }) => {
        const kept = reports.get(deviceId)
        return !kept || sequence > kept.sequence || (sequence === kept.sequence && at > kept.at)
      })
      for (const report of newer) reports.set(report.deviceId, report)
      return newer.length > 0
    },
    noteEvidence: async found => void evidence.push(...found),
    evidence: async () => evidence.map(found => ({ ...found, lastAt: found.at, count: 1 })),
  }

  return {
    store,
    chains,
    newestOf,
    reportOf: (deviceId: string): Report | undefined => reports.get(deviceId),

    /** Where the PC signed two different entries. */
    splitOf: (deviceId: string): Evidence | undefined =>
      evidence.find(found => found.against === 'device' && found.deviceId === deviceId && found.reason === 'conflict'),

    /** What the PC is called, by itself or by an owner. */
    nameOf: (deviceId: string): string | null => {
      // A naming may lie in the chain of another PC, so all chains are searched and the highest
      // `order` wins.
      const namings = [...chains.values()]
        .flat()
        .filter(({ type, payload }) => type === 'pcNamed' && (payload as { deviceId: string }).deviceId === deviceId)
        .sort((a, b) => a.order - b.order)
      return (namings.at(-1)?.payload as { name: string } | undefined)?.name ?? null
    },
  }
}
