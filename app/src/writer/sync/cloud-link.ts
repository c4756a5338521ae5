/**
 * This PC's connection to the cloud's sync. Only one PC of a shop needs it: the hub passes on what the others record, and
 * they reach the cloud themselves only while it fails to.
 *
 * Whatever happens, a role, a check of the hub, a timer, a socket that closed, changes what is known here, and then comes to
 * `decide`:
 *
 * 1. A PC that leaves the cloud to its hub has no connection, and doesn't try for one.
 * 2. A connection that there is stays.
 * 3. After a failure it waits: 2 seconds, then twice as long each time, up to 5 minutes. A connection that lasted, another
 *    role and a person who asks for it end that.
 * 4. Without any of the cloud's keys nobody could prove to be the cloud, so it is not called.
 * 5. Else it is called.
 *
 * A follower goes to the cloud itself when its hub hasn't backed it up for 5 seconds, or when a person asks. It goes back
 * behind the hub once that backs it up, but stays connected for 30 seconds: else it would come and go. A call for which a
 * person waits is not given up before they have their answer. They may also ask in the first seconds, before the PC knows
 * its role.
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
  /** Also while it isn't known yet who reaches the cloud. */
  'throughHub' | 'noKeys' | 'connecting' | 'connected' | 'waiting'

export interface CloudLinkOptions extends CloudPeer, Pick<ConnectionEvents, 'onRefused'> {
  onTime(sample: CloudTimeSample): void
  /** Whether the cloud, by what the hub passes on, holds what this PC recorded. */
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
/** The cloud answers one question for the time a second. */
const ASK_GAP_MS = 1100

interface Call {
  connection: CloudConnection
  /** Null until the cloud has proved itself. */
  openedAt: number | null
  /** They end with the connection. */
  waits: ReturnType<typeof openWaits>
}

export type CloudLink = ReturnType<typeof openCloudLink>

export const openCloudLink = (options: CloudLinkOptions) => {
  const { timeKeys, hubBacksUp, onState, clock = steadyClock, connect = connectToCloud } = options
  const waits = openWaits(clock)
  let role: LanRole = 'undecided'
  let followsSince = 0
  /** A follower's own way to the cloud, or of a PC that doesn't know its role yet. */
  let ownWay = false
  const followerWaits = openWaits(clock)
  let call: Call | null = null
  let retryIn = RETRY_FIRST_MS
  let cancelRetry: (() => void) | null = null
  let lastAnswerAt = 0
  let state: CloudLinkState = 'throughHub'
  let isClosed = false
  /** The people who wait to hear whether the cloud was reached. */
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
      // The time's answer may wait behind records that a slow line takes long to send.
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

    /** Others of the cloud's keys are held. */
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
