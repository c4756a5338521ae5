import type { Core } from '@corvessa/domain-core'
import type { PcList } from '../shared/page-requests.ts'

/** The pharmacy's PCs as people know them. A PC that was set up without the cloud is its pharmacy's only one. */
export const openPcList =
  ({ core, registered, now }: { core: Core; registered: boolean; now(): number }) =>
  async (): Promise<PcList> => {
    const { id, receiptPrefix } = core.device
    return {
      registered,
      pcs: [{ deviceId: id, prefix: receiptPrefix, name: null, thisPc: true, on: true, lastSeenAt: null }],
      retired: [],
      checkedAt: now(),
    }
  }
