/**
 * This PC's connection to the cloud's sync. Only one PC of a pharmacy needs it, the hub: it passes on what the other PCs
 * record. They connect to the cloud themselves only while the hub fails to.
 *
 * Whatever happens, as a new role, a timer or a closed socket, changes the state, and then `decide` looks at all of it:
 *
 * 1. A PC that leaves the cloud to its hub has no connection, and doesn't try to get one.
 * 2. A connection that is there stays.
 * 3. After a failure it waits: 2 seconds, then twice as long each time, up to 5 minutes. After a connection that lasted it
 *    begins with 2 seconds again. A new role, or a person who asks for the cloud, ends the waiting.
 * 4. Without any of the cloud's keys it isn't called, since it could not prove itself.
 * 5. Otherwise it is called.
 *
 * A PC that has a hub connects itself when the hub hasn't passed its entries on for 5 seconds, or when a person asks. Once
 * the hub does, it leaves the cloud to it again, but not within 30 seconds, or it would come and go; and not before that
 * person has an answer. People may also ask in the first seconds, before the PC knows its role.
 */
import type { CloudTimeSample, SyncNodeOptions } from '@corvessa/sync'
import type { LanRole } from '../clock/device-clock.ts'
import {
  type CloudConnection,
  type CloudPeer,
  type ConnectionEvents,
  connectToCloud,
  OPEN_WITHIN_MS,
} from './cloud-connection.ts'
import { openWaits, steadyClock } from './waits.ts'

export type CloudLinkState =
  /** Also while this PC doesn't know its role yet. */
  'throughHub' | 'noKeys' | 'connecting' | 'connected' | 'waiting'

export interface CloudLinkOptions extends CloudPeer, Pick<ConnectionEvents, 'onRefused'> {
  onTime(sample: CloudTimeSample): void
  /** Whether the cloud has all that this PC recorded, going by its signed word that the hub passes on. */
  hubBacksUp(): Promise<boolean>
  onState(state: CloudLinkState): void
  clock?: SyncNodeOptions['clock']
  connect?: (peer: CloudPeer, events: ConnectionEvents) => CloudConnection
}

const RETRY_FIRST_MS = 2000
const RETRY_MAX_MS = 300_000
const LASTED_MS = 60_000
const TIME_EVERY_MS = 60_000
const FOLLOWER_GRACE_MS = 5000
const FOLLOWER_CHECK_MS = 2000
const FOLLOWER_DIRECT_MIN_MS = 30_000
/** The cloud answers one question for the time in a second. */
const ASK_GAP_MS = 1100

interface Call {
  connection: CloudConnection
  /** Null until the cloud has proved itself. */
  openedAt: number | null
  /** Timers that end with the connection. */
  waits: ReturnType<typeof openWaits>
}

export type CloudLink = ReturnType<typeof openCloudLink>

export const openCloudLink = (options: CloudLinkOptions) => {
  const { timeKeys, hubBacksUp, onState, clock = steadyClock, connect = connectToCloud } = options
  const waits = openWaits(clock)
  let role: LanRole = 'undecided'
  let followsSince = 0
  /** Connects to the cloud itself, although this PC has a hub, or doesn't know its role yet. */
  let ownWay = false
  const followerWaits = openWaits(clock)
  let call: Call | null = null
  let retryIn = RETRY_FIRST_MS
  let cancelRetry: (() => void) | null = null
  let lastAnswerAt = 0
  let state: CloudLinkState = 'throughHub'
  let isClosed = false
  /** Answers for the people who asked whether the cloud can be reached. */
  const trying = new Set<(reached: boolean) => void>()

  const isDirect = (): boolean => role === 'alone' || role === 'hub' || ownWay

  const decide = (): void => {
    if (isClosed) return
    if (!isDirect()) {
      stopRetrying()
      hangUp()
      become('throughHub')
    } else if (call) become(call.openedAt === null ? 'connecting' : 'connected')
    else if (cancelRetry) become('waiting')
    else if (timeKeys().length === 0) become('noKeys')
    else {
      callCloud()
      decide()
    }
  }

  const become = (next: CloudLinkState): void => {
    if (next === state) return
    state = next
    onState(state)
    if (state !== 'connecting') answerAll(state === 'connected')
  }

  const answerAll = (reached: boolean): void => {
    for (const answer of trying) answer(reached)
  }

  const callCloud = (): void => {
    const callWaits = openWaits(clock)
    const events: ConnectionEvents = {
      onRefused: options.onRefused,
      onTime: sample => {
        lastAnswerAt = clock.now()
        options.onTime(sample)
      },
      // Any message will do: on a slow line the time's answer may wait behind records.
      onHeard: () => answerAll(true),
      onOpen: () => {
        made.openedAt = lastAnswerAt = clock.now()
        callWaits.cancelAll()
        callWaits.every(TIME_EVERY_MS, () => made.connection.askTime())
        decide()
      },
      onClosed: () => {
        if (call !== made) return // it was left
        hangUp()
        if (made.openedAt !== null && clock.now() - made.openedAt > LASTED_MS) retryIn = RETRY_FIRST_MS
        retryLater()
        decide()
      },
    }
    let made: Call
    try {
      made = { connection: connect(options, events), openedAt: null, waits: callWaits }
    } catch {
      retryLater()
      return
    }
    call = made
    callWaits.after(OPEN_WITHIN_MS, () => made.connection.close())
  }

  const hangUp = (): void => {
    const left = call
    call = null
    left?.waits.cancelAll()
    left?.connection.close()
  }

  const retryLater = (): void => {
    cancelRetry = waits.after(retryIn, () => {
      cancelRetry = null
      decide()
    })
    retryIn = Math.min(retryIn * 2, RETRY_MAX_MS)
  }

  const stopRetrying = (): void => {
    cancelRetry?.()
    cancelRetry = null
  }

  const lookAtHub = async (): Promise<void> => {
    const isBackedUp = await hubBacksUp().catch(() => false)
    if (role !== 'follower') return
    const connectedFor = call && call.openedAt !== null ? clock.now() - call.openedAt : Number.POSITIVE_INFINITY
    if (!isBackedUp && clock.now() - followsSince >= FOLLOWER_GRACE_MS) ownWay = true
    else if (isBackedUp && connectedFor >= FOLLOWER_DIRECT_MIN_MS && trying.size === 0) ownWay = false
    decide()
  }

  return {
    state: (): CloudLinkState => state,

    roleChanged: (next: LanRole): void => {
      if (next === role || isClosed) return
      role = next
      ownWay = trying.size > 0
      followerWaits.cancelAll()
      if (role === 'follower') {
        followsSince = clock.now()
        followerWaits.every(FOLLOWER_CHECK_MS, () => void lookAtHub())
      } else {
        stopRetrying()
        retryIn = RETRY_FIRST_MS
      }
      decide()
    },

    /** To be called when other keys of the cloud are known. */
    keysChanged: decide,

    /** Answers whether the cloud was reached. */
    tryNow: async (): Promise<boolean> => {
      ownWay = true
      if (isClosed) return false
      stopRetrying()
      retryIn = RETRY_FIRST_MS
      if (call) {
        const { connection, waits: callWaits } = call
        callWaits.after(Math.max(0, lastAnswerAt + ASK_GAP_MS - clock.now()), () => connection.askTime())
      }
      decide()
      if (state !== 'connecting' && state !== 'connected') return false
      const { promise, resolve } = Promise.withResolvers<boolean>()
      trying.add(resolve)
      const cancel = waits.after(OPEN_WITHIN_MS, () => resolve(false))
      const isReached = await promise
      cancel()
      trying.delete(resolve)
      return isReached
    },

    close: (): void => {
      isClosed = true
      hangUp()
      waits.cancelAll()
      followerWaits.cancelAll()
      answerAll(false)
    },
  }
}
