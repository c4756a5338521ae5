/**
 * What the main process of a registered PC does with the cloud: it fetches the keys of the pharmacy's PCs, hands the writer
 * what the cloud says on the way, and tells the cloud once the Owner is set up here. All of it is tried again later: a PC
 * that can't reach the cloud lacks nothing to sell.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { CloudClient, proofFor } from '@corvessa/cloud'
import type { CloudTimeSample, HeldKeys } from '@corvessa/sync'
import type { DeviceSecrets, Registration } from '../shared/device-secrets.ts'
import { KEYS_WANTED_EVERY_MS } from '../shared/lan-messages.ts'
import type { ToWriter } from '../shared/writer-messages.ts'
import { fetchPharmacyKeys } from './pharmacy-keys.ts'

const KEYS_EVERY_MS = 600_000
const CLOUD_WANTED_EVERY_MS = 5_000
const START_KEYS_EVERY_MS = 1_500
const START_KEYS_TRIES = 7

export interface CloudSideDeps {
  secrets: DeviceSecrets & { registered: Registration }
  takeKeys(list: HeldKeys): void
  toWriter(message: ToWriter): void
  /** Replaces what the sealed file holds of this PC. */
  keep(secrets: DeviceSecrets): void
}

export type CloudSide = ReturnType<typeof openCloudSide>

/** For a registered PC whose writer has opened the records. */
export const openCloudSide = ({ secrets, takeKeys, toWriter, keep }: CloudSideDeps) => {
  const { registered, identity, signingKey } = secrets
  const baseUrl = registered.cloudUrl
  const onRetired = (retirement: unknown) => toWriter({ type: 'retirements', retirements: [retirement] })
  /** The Owner is set up here, and the cloud hasn't heard of it. */
  let isSetupUnheard = false

  /**
   * Fetches the keys, and answers whether the cloud could be reached. Two may run at once: each adds to what the other found.
   */
  const refreshKeys = async (): Promise<boolean> => {
    let heard: CloudTimeSample | null = null
    const onTime = (sample: CloudTimeSample) => {
      heard = sample
    }
    try {
      const { list, retirements, held, splits } = await fetchPharmacyKeys(
        new CloudClient({ baseUrl, onTime, onRetired }),
        secrets,
      )
      takeKeys(list) // first: with its time keys the writer checks all else
      if (retirements.length > 0) toWriter({ type: 'retirements', retirements })
      toWriter({ type: 'cloudHeld', held, splits })
      if (isSetupUnheard) void confirmFirstSetup()
      return true
    } catch {
      return false
    } finally {
      if (heard) toWriter({ type: 'cloudTime', sample: heard })
    }
  }

  const fetchFirstKeys = async (): Promise<void> => {
    for (let tries = 1; !(await refreshKeys()) && tries < START_KEYS_TRIES; tries++) await wait(START_KEYS_EVERY_MS)
  }

  const confirmFirstSetup = async (): Promise<void> => {
    const onTime = (sample: CloudTimeSample) => toWriter({ type: 'cloudTime', sample })
    const cloud = new CloudClient({ baseUrl, onTime, onRetired })
    const { id: deviceId, pharmacyId } = identity
    try {
      await cloud.setupApplied(await proofFor(cloud, { deviceId, pharmacyId, signingKey }, 'setupApplied'))
      keep({ ...secrets, registered: { ...registered, setup: null } })
      isSetupUnheard = false
    } catch {} // tried again when the cloud answers, or at the next start, since the file still says so
  }

  void fetchFirstKeys()
  setInterval(refreshKeys, KEYS_EVERY_MS).unref()
  return {
    /** To be called when the LAN process heard a PC that isn't on the key list. */
    keysWanted: atMostEvery(KEYS_WANTED_EVERY_MS, refreshKeys),
    /** To be called when the writer needs the cloud's newest answer. */
    cloudWanted: atMostEvery(CLOUD_WANTED_EVERY_MS, refreshKeys),
    /** To be called when the Owner is set up on this PC. */
    firstSetupDone: (): void => {
      isSetupUnheard = true
      void confirmFirstSetup()
    },
  }
}

const atMostEvery = (ms: number, work: () => unknown) => {
  let last = Number.NEGATIVE_INFINITY
  return (): void => {
    const now = performance.now()
    if (now - last < ms) return
    last = now
    work()
  }
}
