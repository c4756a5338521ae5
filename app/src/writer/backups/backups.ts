/** Backups, and bringing records back: all that the page can ask of the writer about them. */
import type { Core } from '@corvessa/domain-core'
import { ownKey, PharmacyKeys } from '@corvessa/sync'
import { NOT_REGISTERED, RECOVERY_IDLE } from '../../shared/backups.ts'
import type { DeviceSecrets } from '../../shared/device-secrets.ts'
import type { FileKind } from '../../shared/writer-messages.ts'
import type { Operations } from '../page-requests.ts'
import type { OwnRetirementKeeper } from '../retirements/own-retirement.ts'
import type { PharmacySync } from '../sync/pharmacy-sync.ts'
import { openWaits, steadyClock } from '../sync/waits.ts'
import { requireManager, requireOwner } from '../who-may.ts'
import { openOwnBackups } from './own-backups.ts'
import { openRecoveries } from './recoveries.ts'

export interface BackupsDeps {
  core: Core
  secrets: DeviceSecrets
  sync: PharmacySync | null
  ownRetirement: Pick<OwnRetirementKeeper, 'check' | 'now' | 'heldUpTo'>
  /** Whether the next PC here may go on with this one's records. */
  areWhole(): Promise<boolean>
  /** The path of a file beside the database. */
  beside(name: string): string
  /** The corrected time. */
  now(): number
  copyLog(): void
  pickFile(mode: 'open' | 'save', name: string, file: FileKind): Promise<string | null>
}

const STATUS_EVERY_MS = 60_000

export type Backups = ReturnType<typeof openBackups>

export const openBackups = (deps: BackupsDeps) => {
  const { core, secrets, sync, ownRetirement, beside, now, copyLog, pickFile } = deps
  const { identity, databaseKey: pharmacyKey, signingKey } = secrets
  const { id: deviceId, pharmacyId, receiptPrefix } = identity
  const pharmacy = { pharmacyId, pharmacyKey }
  const { entries: keys } =
    sync?.keys ?? new PharmacyKeys({ pharmacyId, now, own: ownKey(deviceId, pharmacyId, signingKey) }, [])

  const own = openOwnBackups({
    ...pharmacy,
    core,
    keys,
    now,
    lastFile: beside('backup-checked.json'),
    pickFile: name => pickFile('save', name, 'backup'),
  })

  const prefixOf = (pc: string): string | null =>
    pc === deviceId ? receiptPrefix : (sync?.keys.held.keys.find(key => key.deviceId === pc)?.receiptPrefix ?? null)
  const recoveries =
    sync &&
    openRecoveries({
      ...pharmacy,
      deviceId,
      keys,
      now,
      prefixOf,
      copyLog,
      store: sync.store,
      scratch: beside('recovering'),
      record: core.recordRecovery,
      changed: sync.wrote,
    })

  const status = async () => {
    const retired = ownRetirement.now() && { heldUpTo: await ownRetirement.heldUpTo(core.log) }
    const staysHere = retired !== null && !(await deps.areWhole())
    return { ...NOT_REGISTERED, ...(await sync?.backupWatch.status(retired)), staysHere, lastBackup: own.last() }
  }
  // The owners are told of entries that have waited for too long, also when no page asks.
  const waits = openWaits(steadyClock)
  waits.every(STATUS_EVERY_MS, () => void status().catch(() => {}))

  const isRecovering = () => recoveries?.status().state === 'reading'

  const requests = {
    backup: status,
    backupExport: async () => {
      await requireManager(core)
      return own.exportTo()
    },
    recover: async ({ source }) => {
      const by = await requireOwner(core, 'Only an Owner brings records back.')
      ownRetirement.check()
      if (source !== 'backup' && source !== 'disk') throw new Error('Not a source of records.')
      if (!recoveries || isRecovering()) return { started: false }
      const file = await pickFile('open', '', source)
      ownRetirement.check() // this PC may have been retired while the user looked for the file
      return { started: file !== null && recoveries.start(source, file, by) }
    },
    recovery: async () => recoveries?.status() ?? RECOVERY_IDLE,
  } satisfies Operations

  return {
    requests,
    backupTo: own.backupTo,
    isRecovering,
    close: async (): Promise<void> => {
      waits.cancelAll()
      await Promise.all([recoveries?.stop(), own.close()])
    },
  }
}
