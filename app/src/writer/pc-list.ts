import type { Core } from '@corvessa/domain-core'
import type { NamedPc, PcList } from '../shared/writer-requests.ts'

export interface PcListDeps {
  core: Core
  registered: boolean
  now(): number
}

/** The pharmacy's PCs as people know them: this one, and those that were retired, the latest first. */
export const openPcList =
  ({ core, registered, now }: PcListDeps) =>
  async (): Promise<PcList> => {
    const thisPc = core.device
    const retired = await core.retiredDevices()
    const replacing = retired.flatMap(({ replacedBy }) => (replacedBy === null ? [] : [replacedBy]))
    const names = await core.pcNames([thisPc.id, ...retired.map(pc => pc.deviceId), ...replacing])
    const named = (deviceId: string): NamedPc => ({
      deviceId,
      prefix: deviceId === thisPc.id ? thisPc.receiptPrefix : null,
      name: names.get(deviceId) ?? null,
    })
    return {
      registered,
      pcs: [{ ...named(thisPc.id), thisPc: true, on: true, lastSeenAt: null }],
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
