/**
 * PCs that leave the pharmacy: replaced, lost, stolen or put away. The cloud decides that, and nothing here believes it without
 * the cloud's signature. Other PCs' retirements are recorded in the log. This PC's own is only kept in a file, and from then on
 * the PC begins nothing new.
 */

import { CloudClient } from '@corvessa/cloud'
import type { Core } from '@corvessa/domain-core'
import type { DeviceRetirement } from '@corvessa/domain-core/signed'
import { ed25519Verifier, type TimeKey, verifyDeviceRetirement } from '@corvessa/sync'
import type { DeviceSecrets } from '../../shared/device-secrets.ts'
import { failureName } from '../../shared/failure-name.ts'
import type { Operations } from '../page-requests.ts'
import { requireManager, requireOwner } from '../who-may.ts'
import type { OwnRetirementKeeper } from './own-retirement.ts'
import { openReplacement } from './replacement.ts'
import { openReports } from './reports.ts'

export interface RetirementsDeps {
  core: Pick<Core, 'query' | 'recordRetirements' | 'retirementOf'>
  /** The secrets of a registered PC. */
  secrets: DeviceSecrets
  cloudUrl: string
  own: OwnRetirementKeeper
  timeKeys(): readonly TimeKey[]
  /** Whether the PC is connected to this one just now. */
  onLan(deviceId: string): boolean
}

export type Retirements = ReturnType<typeof openRetirements>

export const openRetirements = ({ core, secrets, cloudUrl, own, timeKeys, onLan }: RetirementsDeps) => {
  const { id: thisPc, pharmacyId } = secrets.identity

  const isGenuine = (statement: unknown): statement is DeviceRetirement =>
    verifyDeviceRetirement(statement, timeKeys(), ed25519Verifier) && statement.pharmacyId === pharmacyId

  /** Takes statements on retired PCs. Those that the cloud didn't sign are dropped. */
  const heard = async (statements: readonly unknown[]): Promise<void> => {
    const genuine = statements.filter(isGenuine)
    for (const statement of genuine) if (statement.deviceId === thisPc) own.take(statement)
    await core.recordRetirements(genuine.filter(({ deviceId }) => deviceId !== thisPc))
  }

  /** Nobody waits for this. If it fails, the cloud tells it again. */
  const hear = (statements: readonly unknown[]): void => {
    heard(statements).catch(error => console.error("writer: couldn't record a PC's retirement", failureName(error)))
  }

  const cloud = new CloudClient({ baseUrl: cloudUrl, onRetired: statement => hear([statement]) })
  const replacement = openReplacement({
    secrets,
    cloud,
    onLan,
    isRetired: async deviceId => (await core.retirementOf(deviceId)) !== null,
    heard: statement => heard([statement]),
  })
  const report = openReports({ cloud, thisPc, pharmacyId, isGenuine, heard: statement => heard([statement]) })

  const requests = {
    replacing: replacement.view,
    replaceNow: async () => {
      await requireManager(core)
      return replacement.retireNow()
    },
    reportPc: async ({ report: reported }) => {
      await requireOwner(core, 'Only an Owner retires a PC.')
      return report(reported)
    },
  } satisfies Operations

  return {
    requests,
    hear,
    /** To be called again and again: another PC may have sent the entry with which this one was retired. */
    checkOwn: async (): Promise<void> => {
      if (own.now()) return own.keep()
      const statement = await core.retirementOf(thisPc)
      if (statement) own.take(statement)
    },
    close: replacement.close,
  }
}
