import { ed25519Verifier } from './ed25519.ts'
import { checkOwnerMark, type OwnerMark, type TimeKey } from './statements.ts'

export interface OwnerMarkSinkOptions {
  deviceId: string
  pharmacyId: string
  /** Records the marks. */
  core: { recordOwnerMarks(marks: OwnerMark[]): Promise<unknown> }
  timeKeys: () => readonly TimeKey[]
  /** The corrected time. */
  now: () => number
}

/**
 * Takes the marks that owners made outside of the desktop program, as on the web. Only the cloud's own session may bring
 * them.
 */
export const ownerMarkSink = (options: OwnerMarkSinkOptions) => ({
  heard: async (marks: readonly OwnerMark[]): Promise<void> => {
    const { deviceId, pharmacyId, core, timeKeys, now } = options
    const receiver = { deviceId, pharmacyId, timeKeys: timeKeys(), verifier: ed25519Verifier, now: now() }
    const checked = marks.map(mark => ({ mark, refusal: checkOwnerMark(mark, receiver) }))
    const taken = checked.filter(({ refusal }) => refusal === null).map(({ mark }) => mark)
    const refusals = checked.flatMap(({ refusal }) => refusal ?? [])
    if (refusals.length > 0) {
      console.log(`writer: refused ${refusals.length} Owner's mark(s): ${[...new Set(refusals)].join(', ')}`)
    }
    if (taken.length > 0) await core.recordOwnerMarks(taken)
  },
})
