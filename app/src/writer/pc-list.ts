import type { Core } from '@corvessa/domain-core'
import { byCodeUnits } from '@corvessa/domain-core/signed'
import type { NamedPc, Pc, PcList } from '../shared/writer-requests.ts'
import type { PharmacySync } from './sync/pharmacy-sync.ts'

export interface PcListDeps {
  core: Core
  registered: boolean
  now(): number
  sync: Pick<PharmacySync, 'keys' | 'connectedPeers'> | null
}

/** The pharmacy's PCs as people know them: this one, the others in use, and those that were retired, the latest first. */
export const openPcList =
  ({ core, registered, now, sync }: PcListDeps) =>
  async (): Promise<PcList> => {
    const thisPc = core.device
    const retired = await core.retiredDevices()
    const replacing = retired.flatMap(({ replacedBy }) => (replacedBy === null ? [] : [replacedBy]))
    const keys = sync?.keys.held.keys ?? []
    const isGone = new Set([thisPc.id, ...retired.map(pc => pc.deviceId)])
    const others = keys.filter(key => key.retiredAt === null && !isGone.has(key.deviceId)).map(key => key.deviceId)
    const names = await core.pcNames([...isGone, ...others, ...replacing])
    const prefixes = new Map(keys.map(key => [key.deviceId, key.receiptPrefix]))
    prefixes.set(thisPc.id, thisPc.receiptPrefix)
    const named = (deviceId: string): NamedPc => ({
      deviceId,
      prefix: prefixes.get(deviceId) ?? null,
      name: names.get(deviceId) ?? null,
    })
    const connected = new Set(sync?.connectedPeers())
    const lastSeen = new Map((await core.log.reports()).map(({ deviceId, at }) => [deviceId, at]))
    const other = (deviceId: string): Pc => ({
      ...named(deviceId),
      thisPc: false,
      on: connected.has(deviceId),
      lastSeenAt: lastSeen.get(deviceId) ?? null,
    })
    return {
      registered,
      pcs: [{ ...named(thisPc.id), thisPc: true, on: true, lastSeenAt: null }, ...others.map(other).sort(byPrefix)],
      retired: retired.toReversed().map(({ deviceId, retiredAt, reason, replacedBy, dataLoss }) => ({
        ...named(deviceId),
        retiredAt,
        reason,
        replacedBy: replacedBy === null ? null : named(replacedBy),
        dataLoss,
      })),
      checkedAt: now(),
    }
  }

/** A PC without known letters comes last. */
const byPrefix = (a: Pc, b: Pc): number =>
  byCodeUnits(a.prefix ?? '~', b.prefix ?? '~') || byCodeUnits(a.deviceId, b.deviceId)
