import { expect, test } from 'vitest'
import { freshnessWarningText } from './freshness-note.tsx'

const now = Date.UTC(2026, 9, 5, 12)
const pc = (deviceId: string, prefix: string | null, name: string | null) => ({
  deviceId,
  prefix,
  name,
  thisPc: false,
  on: false,
  lastSeenAt: null,
})
const list = { registered: true, pcs: [pc('a', 'KA', 'Front'), pc('b', 'KB', null)], retired: [], checkedAt: now }
const behind = (deviceId: string, lastSyncAt: number | null) => ({ deviceId, lastSyncAt, since: null, behindMs: null })

test('the PCs whose sales may be missing are named, with when they were last heard', () => {
  expect(freshnessWarningText([behind('a', null), behind('b', now - 7_200_000)], list)).toBe(
    'Front (PC KA, not synced yet), PC KB (last synced 10:00) are behind, so their latest sales may be missing from these figures.',
  )
  expect(freshnessWarningText([behind('a', now - 86_400_000)], list)).toBe(
    'Front (PC KA, last synced 4 Oct 2026, 12:00) is behind, so its latest sales may be missing from these figures.',
  )
})
