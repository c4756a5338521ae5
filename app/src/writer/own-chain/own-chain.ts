/**
 * Keeps this PC from recording anything while it lacks entries that it made, since its data was put back to an older copy, or
 * damaged. It would sign new ones at places of its chain that it has used before, and the other PCs could never take them. So it
 * records nothing while anybody shows more of its chain than it has itself ("behind"), or another entry at the same place
 * ("split").
 *
 * 1. The PC's mark, the cloud and other PCs show how far the chain had come. An entry that the mark or the cloud has shown is
 *    waited for until the log has it.
 * 2. Another PC only says how many entries it has. It is believed for as long as it sends some, or the chain grows. After 30
 *    seconds without any it isn't waited for again, until it sends some, or, once, comes back after it was gone. The cloud's
 *    fresh word that there are no more entries ends the waiting sooner.
 * 3. The hash that was shown for a place is compared with the log's as soon as the log has that place.
 * 4. A split that this PC found itself never ends. One that only the cloud reports ends when the cloud no longer reports it.
 */

import { createHash } from 'node:crypto'
import { DomainError } from '@corvessa/domain-core'
import { type Entry, type Evidence, entryIdOf, type PartedLog } from '@corvessa/domain-core/signed'
import { ed25519Verifier, hashedText } from '@corvessa/sync'
import { failureName } from '../../shared/failure-name.ts'
import type { OwnChainView } from '../../shared/writer-requests.ts'
import { steadyNow } from '../clock/steady-clock.ts'
import { type KeptFile, openKeptFile } from '../kept-file.ts'
import { after } from '../sync/waits.ts'
import { markKeyOf, readMark, type ShownBy, sealMark } from './chain-mark.ts'

const CLAIM_HOLD_MS = 30_000
const CLAIM_GRACE_MS = 5000

export interface OwnChainOptions {
  deviceId: string
  pharmacyId: string
  /** This PC's own. */
  publicKey: string
  pharmacyKey: string
  log: Pick<PartedLog, 'heads' | 'read' | 'newestWaiting'>
  markFile: string
  /** How long this PC waits at its start for the cloud's word. */
  startCheckMs: number
  /** Called when the state has changed. While it is "behind", also when only the number of missing entries may have changed. */
  onChange(state: State): void
  monotonic?: () => number
}

/** More entries of this PC than it has itself, as another PC claims to have. */
interface Claim {
  sequence: number
  by: 'cloud' | 'pc'
  /** When the peer last sent some, or the chain grew, and how long the chain was then. */
  aliveAt: number
  headThen: number
}

type State = OwnChainView['state']
/** The view without `contact`: whether another PC can be reached isn't known here. */
export type ChainView = OwnChainView extends infer View ? (View extends View ? Omit<View, 'contact'> : never) : never

export type OwnChain = Awaited<ReturnType<typeof openOwnChain>>

export const openOwnChain = async (options: OwnChainOptions) => {
  const { deviceId, log, markFile, startCheckMs, onChange, monotonic = steadyNow } = options
  const markKey = markKeyOf(options.pharmacyKey, deviceId)
  const file: KeptFile = openKeptFile(markFile, '.partial', error =>
    console.error("writer: couldn't keep this PC's chain mark", error),
  )
  const entryAt = async (sequence: number): Promise<Entry | undefined> =>
    (await log.read(deviceId, sequence - 1, 1)).find(entry => entry.sequence === sequence)
  const readHead = async (): Promise<number> =>
    (await log.heads()).find(head => head.deviceId === deviceId)?.sequence ?? 0

  const mark = readMark(markFile, markKey, deviceId)
  let markHead = mark.head && isOwn(mark.head, options) ? mark.head : null
  let { owed, split } = mark
  let kept = ''
  let head = await readHead()
  /** The cloud's word of a split, which it may take back. */
  let advised: { at: number | null } | null = null
  const toMatch = new Map<ShownBy, { sequence: number; hash: string }>()
  const claims = new Map<string, Claim>()
  const unheeded = new Set<string>()
  const reprieved = new Set<string>()
  const gone = new Set<string>()
  let isClosed = false

  const startCheck = Promise.withResolvers<void>()
  let isStartChecked = startCheckMs <= 0 || (head === 0 && !owed && !markHead)

  /** The largest number of entries that a PC claims to have, of those still waited for. */
  const holdingClaim = (): Claim | null => {
    let holding: Claim | null = null
    for (const [peer, claim] of claims) {
      if (claim.sequence <= head) continue
      if (monotonic() - claim.aliveAt >= CLAIM_HOLD_MS) {
        claims.delete(peer)
        unheeded.add(peer)
        console.log("writer: a PC said it holds more of this PC's records, and sent none: not waited for again")
      } else if (claim.sequence > (holding?.sequence ?? 0)) holding = claim
    }
    return holding
  }

  const state = (): State => {
    if (split || advised) return 'split'
    if ((owed && owed.sequence > head) || holdingClaim()) return 'behind'
    return isStartChecked ? 'ok' : 'checking'
  }

  const keepMark = (): void => {
    const text = JSON.stringify({ head: markHead, owed, split })
    if (isClosed || text === kept) return
    kept = text
    file.keep(sealMark(text, markKey, deviceId))
  }

  const show = (sequence: number, hash: string | null, by: ShownBy): void => {
    if (sequence > head && sequence > (owed?.sequence ?? 0)) owed = { sequence, hash, by }
    if (hash !== null) toMatch.set(by, { sequence, hash })
  }

  /**
   * To be called after any change: compares what was shown with the log, and tells of a new state. Failing to read the log, it
   * changes nothing more.
   */
  const settle = async (before: State): Promise<void> => {
    if (owed && owed.sequence <= head) owed = null
    for (const [by, place] of [...toMatch]) {
      if (place.sequence > head) continue
      const own = await entryAt(place.sequence)
      if (toMatch.get(by) === place) toMatch.delete(by)
      if (own && own.hash !== place.hash) split ??= { at: place.sequence }
    }
    if (head > (markHead?.sequence ?? 0)) markHead = (await entryAt(head)) ?? markHead
    keepMark()
    tell(before)
  }

  const tell = (before: State): void => {
    const now = state()
    if (now !== 'checking') startCheck.resolve()
    if (now !== before || now === 'behind') onChange(now)
  }

  const readAgain = async (): Promise<void> => {
    const before = state()
    head = Math.max(head, await readHead())
    for (const [peer, claim] of claims) {
      if (claim.sequence <= head) claims.delete(peer)
      else if (head > claim.headThen) Object.assign(claim, { aliveAt: monotonic(), headThen: head })
    }
    await settle(before)
  }

  let isAskedAgain = false
  let refreshing: Promise<void> | null = null
  const refreshAll = async (): Promise<void> => {
    try {
      do {
        isAskedAgain = false
        await readAgain()
      } while (isAskedAgain)
    } finally {
      refreshing = null
    }
  }
  /** To be called when the log may have grown. A call while the log is being read leads to one more reading. */
  const refresh = (): Promise<void> => {
    isAskedAgain = true
    refreshing ??= refreshAll()
    return refreshing
  }

  // Damage may have cost entries before it: it shows how far the chain had come, also when the mark is gone.
  const waiting = await log.newestWaiting(deviceId)
  if (waiting) show(waiting.sequence, waiting.hash, 'mark')
  if (owed) show(owed.sequence, owed.hash, owed.by)
  if (markHead) show(markHead.sequence, markHead.hash, 'mark')
  const endStartCheck = (): void => {
    const before = state()
    isStartChecked = true
    tell(before)
  }
  const cancelStartCheck = isStartChecked ? () => {} : after(startCheckMs, endStartCheck)
  await settle('ok')

  return {
    /** Resolves when it is known whether this PC may record. */
    ready: (): Promise<void> => (state() === 'checking' ? startCheck.promise : Promise.resolve()),

    check: (): void => {
      if (state() !== 'ok') {
        throw new DomainError(
          'olderCopy',
          "This PC's data was put back to an older copy: it records nothing until its later records are back.",
        )
      }
    },

    view: (): ChainView => {
      const now = state()
      if (now === 'split') return { state: now, at: (split ?? advised)?.at ?? null }
      if (now !== 'behind') return { state: now }
      const claim = holdingClaim()
      const furthest = claim && claim.sequence > (owed?.sequence ?? 0) ? claim : owed
      return { state: now, have: head, need: furthest?.sequence ?? head, by: furthest?.by ?? 'cloud' }
    },

    /** To be called when another PC, or the cloud, says how many entries of this chain it has. */
    heard: async (peer: string, sequence: number, isCloud: boolean): Promise<void> => {
      const before = state()
      if (sequence > head) head = Math.max(head, await readHead())
      holdingClaim()
      if (gone.delete(peer) && unheeded.has(peer) && !reprieved.has(peer)) {
        unheeded.delete(peer)
        reprieved.add(peer)
      }
      if (sequence > head && !unheeded.has(peer)) {
        const claim = claims.get(peer)
        if (claim) claim.sequence = Math.max(claim.sequence, sequence)
        else {
          const by = isCloud ? 'cloud' : 'pc'
          claims.set(peer, { sequence, by, aliveAt: monotonic(), headThen: head })
        }
      }
      if (isCloud) isStartChecked = true // only now: nothing may be recorded before its word counts
      await settle(before)
    },

    /** To be called when a peer has sent entries of this PC that the log lacked. */
    delivered: (peer: string, entries: number): void => {
      if (entries <= 0) return
      unheeded.delete(peer)
      const claim = claims.get(peer)
      if (claim) claim.aliveAt = monotonic()
    },

    left: (peer: string): void => {
      gone.add(peer)
    },

    wrote: (sequence: number): void => {
      head = Math.max(head, sequence)
      refresh().catch(error => console.error("writer: couldn't read this PC's chain", failureName(error)))
    },

    refresh,

    /** Takes the cloud's report of where this chain split; false when it reports no split any more. */
    cloudSplit: (at: number | null | false): void => {
      const before = state()
      advised = at === false ? null : { at }
      if (state() !== before) tell(before)
    },

    /**
     * Takes the cloud's word of how many entries of this chain it has. Only a fresh one (`isLive`) shows that there are no
     * more.
     */
    cloudSaid: async (holds: { sequence: number; hash: string } | null, isLive: boolean): Promise<void> => {
      const before = state()
      if (isLive) isStartChecked = true
      if (holds) show(holds.sequence, holds.hash, 'cloud')
      if (isLive && (holds?.sequence ?? 0) <= head) {
        for (const [peer, claim] of claims) if (monotonic() - claim.aliveAt >= CLAIM_GRACE_MS) claims.delete(peer)
      }
      await settle(before)
      await refresh()
    },

    /** Takes what sync found against PCs, and looks for two entries that this one signed at one place. */
    evidence: (found: readonly Evidence[]): void => {
      const own = found.find(isConflictOf(deviceId))
      if (!own || split) return
      const before = state()
      split = { at: own.sequence }
      keepMark()
      tell(before)
    },

    close: async (): Promise<void> => {
      await refreshing?.catch(() => {}) // the mark is to show what was written last
      isClosed = true
      cancelStartCheck()
      startCheck.resolve()
      await file.written()
    },
  }
}

const isConflictOf =
  (deviceId: string) =>
  (found: Evidence): boolean =>
    found.against === 'device' && found.deviceId === deviceId && found.reason === 'conflict'

/** Whether this PC truly wrote the entry. */
const isOwn = (entry: Entry, { deviceId, pharmacyId, publicKey }: OwnChainOptions): boolean =>
  entry.deviceId === deviceId &&
  entry.pharmacyId === pharmacyId &&
  entry.id === entryIdOf(deviceId, entry.sequence) &&
  entry.hash === createHash('sha256').update(hashedText(entry)).digest('hex') &&
  ed25519Verifier.verify(publicKey, entry.hash, entry.signature)
