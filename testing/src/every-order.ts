import type { Entry } from '@corvessa/domain-core'
import { projectionTables } from '@corvessa/domain-core/testing'
import { ANY_SIGNATURE, type PharmacyPc } from './pharmacy-pc.ts'
import { compareRows, projectedRows } from './random-pharmacy.ts'

/** Something done at one of four PCs, by that PC's clock. Of the other PCs it knew only those in `saw`. */
export interface Happening {
  pc: 'a' | 'b' | 'c' | 'd'
  /** Minutes past eight by that PC's clock. */
  at: number
  /** The PCs of which it held everything so far. It always knows itself. */
  saw?: readonly Happening['pc'][]
  /** Whether its time is proven, for a listener that goes by `SAID_TIMES`. */
  proven?: boolean
  /** Unless the payload says otherwise, the doer goes by the PC's name. */
  does: { type: string; version: number; payload: Record<string, unknown> }
}

/**
 * Lets a PC hear of what happened, given in the order in which it truly did, in every order in which the PCs' chains can
 * arrive. Each time its rows are looked at, and must be the same; and the same again after a rebuild.
 */
export const hearInEveryOrder = async (
  listener: PharmacyPc,
  happenings: readonly Happening[],
  look: (order: string) => Promise<void>,
): Promise<void> => {
  const entries = entriesOf(happenings, listener.core.device.pharmacyId)
  let first: Awaited<ReturnType<typeof projectedRows>> | undefined
  for (const arrival of arrivals(entries)) {
    const order = arrival.map(({ id }) => id).join(', ')
    await forgetAll(listener)
    for (const entry of arrival) await listener.core.log.receive([entry])
    await look(order)
    const rows = await projectedRows(listener)
    first ??= rows
    compareRows(`Heard as ${order}, and as at first`, rows, first)
  }
  await listener.core.rebuildProjections()
  compareRows('Rebuilt, and as heard', await projectedRows(listener), first!)
}

/** What happened, as the PCs recorded it. */
export const entriesOf = (happenings: readonly Happening[], pharmacyId: string): Entry[] => {
  const made = new Map<Happening['pc'], number>()
  const orders = new Map<Happening['pc'], number>()
  return happenings.map(({ pc, at, saw, proven, does: { type, version, payload } }) => {
    const seen = [...made].filter(([other]) => other === pc || saw?.includes(other)).sort()
    const sequence = (made.get(pc) ?? 0) + 1
    made.set(pc, sequence)
    const time = Date.UTC(2026, 8, 1, 8, at)
    // A chain goes on forwards, also when the clock was put back.
    const order = Math.max(time, (orders.get(pc) ?? 0) + 1)
    orders.set(pc, order)
    return {
      id: `${pc}-${sequence}`,
      pharmacyId,
      deviceId: pc,
      sequence,
      rawTime: time,
      correctedTime: time,
      order,
      timeProof: proven ? `cloud-1.${time}.${ANY_SIGNATURE}` : 'none',
      type,
      version,
      payload: { by: pc, seen, ...payload },
      previousHash: sequence === 1 ? null : `${pc}-${sequence - 1}`,
      hash: `${pc}-${sequence}`,
      signature: ANY_SIGNATURE,
    }
  })
}

/** Every order in which the entries can come while each PC's stay in theirs. */
const arrivals = (entries: readonly Entry[]): Entry[][] => {
  const next = entries.filter(({ deviceId }, place) => entries.findIndex(one => one.deviceId === deviceId) === place)
  if (next.length === 0) return [[]]
  return next.flatMap(first => arrivals(entries.filter(entry => entry !== first)).map(rest => [first, ...rest]))
}

const forgetAll = async ({ db }: PharmacyPc): Promise<void> => {
  await db.deleteFrom('entries').execute()
  for (const table of projectionTables) if (!('of' in table)) await db.deleteFrom(table.name).execute()
}
