import type { PcList } from '../src/shared/writer-requests.ts'

const now = Date.UTC(2026, 6, 17, 14, 32)
const day = 24 * 60 * 60 * 1000

const front = { deviceId: 'device-ab', prefix: 'AB', name: 'Front till' }

/** What the writer says of the PCs of a pharmacy that has three, and two retired. */
export const THREE_PCS: PcList = {
  registered: true,
  pcs: [
    { ...front, thisPc: true, on: true, lastSeenAt: null },
    { deviceId: 'device-aa', prefix: 'AA', name: 'Old till', thisPc: false, on: true, lastSeenAt: now },
    { deviceId: 'device-ac', prefix: 'AC', name: null, thisPc: false, on: false, lastSeenAt: now - 3 * day },
  ],
  retired: [
    {
      deviceId: 'device-x',
      prefix: 'X',
      name: null,
      retiredAt: now,
      reason: 'stolen',
      replacedBy: null,
      dataLoss: true,
    },
    {
      deviceId: 'device-y',
      prefix: 'Y',
      name: 'Back office',
      retiredAt: now - 9 * day,
      reason: 'replaced',
      replacedBy: front,
      dataLoss: false,
    },
  ],
  checkedAt: now,
}
