import { ed25519Verifier } from './ed25519.ts'
import { checkOwnerMark, type OwnerMark, type TimeKey } from './statements.ts'

export interface OwnerMarkSinkOptions<Outcome extends string> {
  deviceId: string
  pharmacyId: string
  /** Records the marks that were taken, and says what became of each. */
  core: { recordOwnerMarks(marks: OwnerMark[]): Promise<Outcome[]> }
  timeKeys: () => readonly TimeKey[]
  /** The corrected time. */
  now: () => number
  /** Entries were written: the peers want them. */
  wrote: () => void
  onOutcomes?: (outcomes: string[]) => void
}

/** Takes what owners marked outside of the desktop program. Only the cloud's own session brings it. */
export const ownerMarkSink = <Outcome extends string>(options: OwnerMarkSinkOptions<Outcome>) => ({
  heard: async (marks: readonly OwnerMark[]): Promise<void> => {
    const { deviceId, pharmacyId, core, timeKeys, now, wrote, onOutcomes } = options
    const receiver = { deviceId, pharmacyId, timeKeys: timeKeys(), verifier: ed25519Verifier, now: now() }
    const checked = marks.map(mark => ({ mark, refusal: checkOwnerMark(mark, receiver) }))
    const taken = checked.filter(({ refusal }) => refusal === null).map(({ mark }) => mark)
    const refusals = checked.flatMap(({ refusal }) => refusal ?? [])
    if (refusals.length > 0) {
      console.log(`writer: refused ${refusals.length} Owner's mark(s): ${[...new Set(refusals)].join(', ')}`)
    }
    const outcomes = taken.length > 0 ? await core.recordOwnerMarks(taken) : []
    if (outcomes.some(outcome => outcome === 'recorded')) wrote()
    onOutcomes?.([...refusals, ...outcomes])
  },
})
