/**
 * With which PCs of the LAN this one has a session, and which of them is the hub: the PC from which the others take the
 * time, and which reaches the cloud for them. Nobody votes. Every PC decides alone, by rules that lead all that see the same
 * PCs to the same end: one session between any two, and one hub.
 *
 * Whatever happens comes to `choose`:
 *
 * 1. A PC is on while it is heard, and while a session that this PC dialled is open. One that failed to answer three
 *    dials in a row is left out for a minute, unless it has dialled in.
 * 2. The hub is the Main PC when it is on, else the PC with the smallest id. A PC that nobody can reach is never the hub,
 *    and knows of the others only by its sessions.
 * 3. In the same order, the Main PC first, every PC dials those before it. One after it is left to dial in, and is dialled
 *    only when it hasn't for 5 seconds.
 * 4. Of two sessions with one PC, the one that this PC dialled ends if the other stands after it.
 *
 * While only one of two PCs knows which is the Main PC, each may take the other for the later one. Both would then dial at
 * once, and both would end their own session, for ever: so the one with the smaller id waits 2 seconds longer.
 */
import type { SyncConnection, SyncNodeOptions, SyncSession } from '@corvessa/sync'
import { openWaits } from './waits.ts'

/** How a wish to reach a PC ends: by one of the two, once. */
export interface Dial {
  /** Answers the session to run on the connection, or null when the PC isn't wanted any more. */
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
  /** Whether the PC is one of the pharmacy's, and not retired. */
  eligible(node: string): boolean
  /** With whom sessions are open, whoever dialled; a PC stands there once for each. */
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
/** Of PCs that are heard and aren't on the key list, which may still come. */
const INELIGIBLE_KEPT = 64

interface Link {
  connection: LanConnection | null
  openedAt: number
}

export type LanSync = ReturnType<typeof openLanSync>

export const openLanSync = (options: LanSyncOptions) => {
  const { self, clock, eligible, reachable } = options
  const waits = openWaits(clock)
  /** The latest heard last. */
  const heard = new Set<string>()
  /** Those that failed to answer, each with what cancels the end of its time. */
  const down = new Map<string, () => void>()
  /** The sessions that this PC dialled, or is dialling. */
  const links = new Map<string, Link>()
  const failures = new Map<string, number>()
  const redials = new Map<string, () => void>()
  /** PCs that are left to dial in, until their time is over. */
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

  /** A session that this PC dialled has ended, or never began. */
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

    /** The key list, the Main PC, a session or this PC's own reach is another. */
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
