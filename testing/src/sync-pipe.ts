import { ed25519FrameVerifier, type KeyList, openSyncNode, type SyncNode, type SyncNodeOptions } from '@corvessa/sync'
import type { Chance } from './chance.ts'
import { OPENING_TIME, PHARMACY, type PharmacyPc, sha256 } from './pharmacy-pc.ts'

/** A clock with timers that stands still until time is let pass. */
export const openTimers = () => {
  let now = OPENING_TIME
  const timers = new Set<{ at: number; then: () => void }>()
  return {
    now: () => now,
    after: (ms: number, then: () => void) => {
      const timer = { at: now + ms, then }
      timers.add(timer)
      return () => void timers.delete(timer)
    },
    pass: (ms: number): void => {
      now += ms
      for (const timer of [...timers].filter(({ at }) => at <= now).sort((a, b) => a.at - b.at)) {
        if (timers.delete(timer)) timer.then()
      }
    },
  }
}

/** The keys of a pharmacy's PCs, as each of them holds them. */
export const keysOf = (
  pcs: Iterable<Pick<PharmacyPc, 'core' | 'key'>>,
): KeyList & { add(id: string, key: string): void } => {
  const keys = new Map([...pcs].map(({ core, key }) => [core.device.id, key.publicKey]))
  return {
    add: (id, key) => void keys.set(id, key),
    keyOf: id => {
      const publicKey = keys.get(id)
      return publicKey === undefined ? null : { pharmacyId: PHARMACY.pharmacyId, publicKey, retiredAt: null }
    },
  }
}

export interface SyncingPc {
  id: string
  node: SyncNode
  timers: ReturnType<typeof openTimers>
}

/** A PC's part in sync, as the program opens it. */
export const openSync = (
  { core, key, clock }: PharmacyPc,
  keys: KeyList,
  more: Partial<SyncNodeOptions> = {},
): SyncingPc => {
  const timers = openTimers()
  const node = openSyncNode({
    id: core.device.id,
    pharmacyId: core.device.pharmacyId,
    store: core.log,
    hasher: sha256,
    verifier: ed25519FrameVerifier,
    keys,
    clock: timers,
    reporting: { now: () => clock.now, signer: key },
    ...more,
  })
  return { id: core.device.id, node, timers }
}

/**
 * Joins two PCs by a pipe that delays what it carries. `breaks` times it loses what is on its way, and is joined anew. Resolves
 * when neither PC has anything more to send.
 */
export const syncThroughPipe = async (
  pcs: readonly [SyncingPc, SyncingPc],
  chance: Chance,
  breaks = chance.below(3),
): Promise<void> => {
  let ends = join(pcs)
  let left = breaks
  let quiet = 0
  while (quiet < 3) {
    for (const { node } of pcs) await node.idle()
    const full = ends.filter(({ inbox }) => inbox.length > 0)
    if (full.length === 0) {
      quiet++
      for (const { timers } of pcs) timers.pass(1000)
      continue
    }
    quiet = 0
    const { inbox, session } = chance.pick(full)
    for (const text of inbox.splice(0, 1 + chance.below(4))) void session.receive(text)
    if (left === 0 || chance.below(8) > 0) continue
    left--
    for (const end of ends) end.session.closed()
    ends = join(pcs)
  }
  for (const { session } of ends) session.closed()
  for (const { node } of pcs) await node.idle()
}

const join = ([a, b]: readonly [SyncingPc, SyncingPc]) => {
  const inboxes: [string[], string[]] = [[], []]
  const end = (pc: SyncingPc, other: SyncingPc, inbox: string[], outbox: string[]) => {
    const cutOff = (reason: string) => {
      throw new Error(`One PC cut the other off: ${reason}.`)
    }
    const session = pc.node.open({ send: text => void outbox.push(text), close: cutOff }, { node: other.id })
    return { inbox, session }
  }
  return [end(a, b, inboxes[0], inboxes[1]), end(b, a, inboxes[1], inboxes[0])]
}
