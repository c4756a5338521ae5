/**
 * The PC whose place this one takes. The cloud retires it once it has sent what it holds, so this PC asks how far that is,
 * again and again until the old PC is retired, and may ask not to wait.
 */

import { type CloudClient, proofFor, SetupError } from '@corvessa/cloud'
import type { DeviceSecrets } from '../../shared/device-secrets.ts'
import { failureName } from '../../shared/failure-name.ts'
import type { ReplaceView } from '../../shared/retirements.ts'
import { openWaits, steadyClock } from '../sync/waits.ts'

const REPLACE_EVERY_MS = 15_000

export interface ReplacementDeps {
  secrets: DeviceSecrets
  cloud: Pick<CloudClient, 'challenge' | 'replace'>
  /** Whether the log holds the PC's retirement. */
  isRetired(deviceId: string): Promise<boolean>
  /** Takes the cloud's word that the PC is retired. */
  heard(retirement: unknown): Promise<void>
  /** Whether the PC is connected to this one just now. */
  onLan(deviceId: string): boolean
}

export type Replacement = ReturnType<typeof openReplacement>

export const openReplacement = ({ secrets, cloud, isRetired, heard, onLan }: ReplacementDeps) => {
  const { signingKey, identity, registered } = secrets
  const prover = { deviceId: identity.id, pharmacyId: identity.pharmacyId, signingKey }
  const old = registered?.replacing
  const waits = openWaits(steadyClock)
  let isDone = old === undefined
  let state: ReplaceView['state'] = 'draining'
  let reachable = false
  let retireAsked = false

  const lookInLog = async (deviceId: string): Promise<void> => {
    if (await isRetired(deviceId)) isDone = true // never set to false, since `close` may have set it meanwhile
  }

  const ask = async (deviceId: string): Promise<void> => {
    await lookInLog(deviceId)
    if (isDone) return
    const proof = await proofFor(cloud, prover, 'replace')
    const answer = await cloud.replace({ proof, retireNow: retireAsked, onLan: onLan(deviceId) })
    state = 'draining'
    if (answer.state === 'retired') {
      await heard(answer.retirement)
      await lookInLog(deviceId)
    } else if (answer.state === 'none') isDone = true
    else reachable = answer.reachable === true
  }

  let asking: Promise<void> | null = null
  /** Asks the cloud. A call that comes meanwhile gets the same answer. */
  const askOnce = (): Promise<void> => {
    if (!old || isDone) return Promise.resolve()
    asking ??= ask(old.deviceId)
      .catch((error: unknown) => {
        state = 'offline'
        if (error instanceof SetupError) return
        console.error("writer: couldn't ask about the PC replaced", failureName(error))
      })
      .finally(() => {
        asking = null
        waits.cancelAll()
        if (!isDone) waits.after(REPLACE_EVERY_MS, () => void askOnce())
      })
    return asking
  }

  /** How far the replacement has come; null when this PC replaces none, or the old one is retired. */
  const view = async (): Promise<ReplaceView | null> => {
    if (old && !isDone) await lookInLog(old.deviceId)
    if (!old || isDone) return null
    return { prefix: old.receiptPrefix, name: old.name, state, reachable, retireAsked }
  }

  void askOnce()
  return {
    view,
    /** Asks the cloud not to wait for records that the old PC hasn't sent. */
    retireNow: async (): Promise<ReplaceView | null> => {
      retireAsked = true
      await askOnce()
      return view()
    },
    close: (): void => {
      isDone = true
      waits.cancelAll()
    },
  }
}
