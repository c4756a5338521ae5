/**
 * Decides with which PCs of the pharmacy's network this one has a session, and which of them is the hub: the PC that the
 * others take the time from, and that reaches the cloud for them. The PCs don't vote. Each decides by itself, by rules that
 * lead to the same result on all that see the same PCs: one session between any two, and one hub.
 *
 * Whatever happens changes the state, and then `choose` looks at all of it:
 *
 * 1. A PC is on while it is heard on the network, or has a session that this PC dialled. After three dials in a row without
 *    an answer it is left out for a minute, unless it dials in.
 * 2. The hub is the Main PC when that is on, else the PC with the smallest id. A PC that others can't reach is never the
 *    hub, and counts only those as on with which it has a session.
 * 3. The PCs have an order: the Main PC first, then by id. Each dials those before it, and waits for those after it to dial
 *    in. If one hasn't after 5 seconds, it is dialled too.
 * 4. If two PCs have dialled each other, the one that comes first in the order ends the session that it dialled.
 *
 * While only one of two PCs knows which is the Main PC, each may think that it comes first. Both would dial at the same
 * time, and both would end their own session, again and again. So the one with the smaller id waits 2 seconds longer.
 */
import type { SyncConnection, SyncNodeOptions, SyncSession } from '@corvessa/sync'
import { openWaits } from './waits.ts'

/** What comes of a dial: one of the two is called, once. */
export interface Dial {
  /** Answers the session for the connection, or null when it is no longer wanted. */
  opened(connection: LanConnection): SyncSession | null
  failed(): void
}

export interface LanConnection extends Omit<SyncConnection, 'close'> {
  close(reason: string): void
}

export interface LanSyncOptions {
  /** This PC's id. */
  self: string
  clock: SyncNodeOptions['clock']
  dial(node: string, ends: Dial): void
  open(connection: LanConnection, node: string): SyncSession
  mainPc(): string | null
  /** Whether it is a PC of this pharmacy, and not retired. */
  eligible(node: string): boolean
  /** The PCs with an open session, whoever dialled. A PC with two sessions is there twice. */
  sessions(): string[]
  /** Whether other PCs can reach this one. */
  reachable(): boolean
  onHub(hub: string | null): void
}

const REDIAL_FIRST_MS = 1000
const REDIAL_MAX_MS = 30_000
const SESSION_LASTED_MS = 60_000
const FAILED_DIALS_BEFORE_DOWN = 3
const DOWN_FOR_MS = 60_000
const FALLBACK_AFTER_MS = 5000
const FALLBACK_LONGER_MS = 2000
const MAX_DIALLED = 49
const CHECK_EVERY_MS = 15_000
/** How many PCs to remember that are heard but not on the key list: the list may be an old one. */
const INELIGIBLE_KEPT = 64

interface Link {
  connection: LanConnection | null
  openedAt: number
}

export type LanSync = ReturnType<typeof openLanSync>

export const openLanSync = (options: LanSyncOptions) => {
  const { self, clock, eligible, reachable } = options
  const waits = openWaits(clock)
  /** The PCs that are heard on the network, the latest at the end. */
  const heard = new Set<string>()
  /** The PCs that are left out since they didn't answer, each with what cancels its timer. */
  const down = new Map<string, () => void>()
  /** The sessions that this PC dialled, or is dialling. */
  const links = new Map<string, Link>()
  const failures = new Map<string, number>()
  const redials = new Map<string, () => void>()
  /** The PCs that should dial in, until their time is over. */
  const awaited = new Map<string, { isOver: boolean; cancel: () => void }>()
  let hub: string | null = null
  let isRunning = true

  const isBefore = (node: string): boolean => {
    const mainPc = options.mainPc()
    return !reachable() || node === mainPc || (self !== mainPc && node < self)
  }

  const hasWaited = (node: string): boolean => {
    const wait = awaited.get(node)
    if (wait) return wait.isOver
    const ms = FALLBACK_AFTER_MS + (self < node ? FALLBACK_LONGER_MS : 0)
    const cancel = waits.after(ms, () => {
      awaited.set(node, { isOver: true, cancel })
      choose()
    })
    awaited.set(node, { isOver: false, cancel })
    return false
  }

  const stopAwaiting = (node: string): void => {
    awaited.get(node)?.cancel()
    awaited.delete(node)
  }

  const choose = (): void => {
    if (!isRunning) return
    const sessions = Map.groupBy(options.sessions(), node => node)
    const isLinked = (node: string) => links.get(node)?.connection != null
    const isOn = (node: string) =>
      eligible(node) && (isLinked(node) || (heard.has(node) && (!down.has(node) || sessions.has(node))))
    const mainPc = options.mainPc()
    const rank = (node: string) => (node === mainPc ? '' : node)
    const on = [...new Set([...heard, ...links.keys()])].filter(isOn).sort((a, b) => (rank(a) < rank(b) ? -1 : 1))

    const isReachable = reachable()
    const known = isReachable ? on : on.filter(node => sessions.has(node))
    const chosen = electHub(self, known, mainPc, isReachable)
    if (chosen !== hub) {
      hub = chosen
      options.onHub(hub)
    }

    const isWanted = (node: string): boolean => {
      if (isBefore(node)) return true
      if ((sessions.get(node)?.length ?? 0) > (isLinked(node) ? 1 : 0)) {
        stopAwaiting(node)
        return false
      }
      return isLinked(node) || hasWaited(node)
    }
    const wanted = new Set(on.filter(isWanted))
    for (const node of awaited.keys()) if (!on.includes(node)) stopAwaiting(node)
    for (const node of links.keys()) if (!wanted.has(node)) drop(node, 'rechosen')
    for (const node of wanted) {
      if (links.size >= MAX_DIALLED) break
      if (heard.has(node) && !down.has(node) && !links.has(node) && !redials.has(node)) dial(node)
    }
  }

  const drop = (node: string, reason: string): void => {
    const link = links.get(node)
    links.delete(node)
    link?.connection?.close(reason)
  }

  const dial = (node: string): void => {
    const link: Link = { connection: null, openedAt: 0 }
    links.set(node, link)
    const ended = () => {
      if (links.get(node) === link) lost(node, link)
    }
    options.dial(node, {
      failed: ended,
      opened: connection => {
        if (links.get(node) !== link) {
          connection.close('rechosen')
          return null
        }
        link.connection = connection
        link.openedAt = clock.now()
        down.get(node)?.()
        down.delete(node)
        const session = options.open(connection, node)
        return {
          ...session,
          closed: () => {
            session.closed()
            ended()
          },
        }
      },
    })
  }

  /** A session that this PC dialled has ended, or could not begin. */
  const lost = (node: string, { connection, openedAt }: Link): void => {
    links.delete(node)
    const hasLasted = connection !== null && clock.now() - openedAt >= SESSION_LASTED_MS
    const inRow = hasLasted ? 1 : (failures.get(node) ?? 0) + 1
    if (inRow >= FAILED_DIALS_BEFORE_DOWN) {
      failures.delete(node)
      const cancel = waits.after(DOWN_FOR_MS, () => {
        down.delete(node)
        choose()
      })
      down.set(node, cancel)
    } else {
      failures.set(node, inRow)
      redials.get(node)?.()
      const wait = Math.min(REDIAL_FIRST_MS * 2 ** (inRow - 1), REDIAL_MAX_MS)
      const cancel = waits.after(wait, () => {
        redials.delete(node)
        choose()
      })
      redials.set(node, cancel)
    }
    choose()
  }

  waits.every(CHECK_EVERY_MS, choose)

  return {
    currentHub: (): string | null => hub,

    found: (node: string): void => {
      if (node === self) return
      heard.delete(node)
      heard.add(node)
      const strangers = eligible(node) ? [] : [...heard].filter(one => !eligible(one))
      for (const stranger of strangers.slice(0, -INELIGIBLE_KEPT)) heard.delete(stranger)
      choose()
    },

    lost: (node: string): void => {
      heard.delete(node)
      choose()
    },

    /** To be called when the key list, the Main PC, a session or this PC's own reach has changed. */
    changed: choose,

    stop: (): void => {
      isRunning = false
      waits.cancelAll()
      for (const node of [...links.keys()]) drop(node, 'stopped')
      if (hub !== null) options.onHub(null)
      hub = null
    },
  }
}

/** Null when this PC is alone. */
const electHub = (self: string, on: readonly string[], mainPc: string | null, isReachable: boolean): string | null => {
  if (on.length === 0) return null
  const candidates = isReachable ? [self, ...on] : [...on]
  if (mainPc !== null && candidates.includes(mainPc)) return mainPc
  return candidates.sort()[0] ?? null
}
