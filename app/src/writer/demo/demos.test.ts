import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { Core } from '@corvessa/domain-core'
import { addCalendarDays, calendarDateAt, timeOfDayAt } from '@corvessa/domain-core/rules'
import { expect, test, vi } from 'vitest'
import { loadOrCreateDeviceSecrets } from '../../main/sealed-device.ts'
import type { DemoMode } from '../../shared/writer-messages.ts'
import { openWriter } from '../open-writer.ts'
import { signInOwner } from './demo-people.ts'
import { openDemo } from './demos.ts'

const start = async (folder: string, mode: Exclude<DemoMode, 'none'>) => {
  const plain = { seal: (text: string) => Buffer.from(text), unseal: (bytes: Uint8Array) => `${Buffer.from(bytes)}` }
  const demo = openDemo(mode)
  const writer = await openWriter({
    file: path.join(folder, 'pharmacy.db'),
    secrets: loadOrCreateDeviceSecrets(path.join(folder, 'device.sealed'), plain),
    ownerVerified: false,
    onFirstSetupDone: () => {},
    chainMarkFile: path.join(folder, 'chain.mark'),
    lanKeys: null,
    lanSync: false,
    demo,
  })
  await demo.seed(writer.core)
  return { ...writer, clock: demo.clock }
}

const exceptionsOf = async (core: Core) =>
  (await core.query({ type: 'exceptions', sort: 'oldest' })).rows.map(({ kind }) => kind)

/** `today` is the day on which the demo was begun. */
test.each<[Exclude<DemoMode, 'none'>, (core: Core, today: string) => Promise<void>]>([
  ['plain', async core => expect(await core.query({ type: 'expiringSoon' })).toMatchObject({ total: 2 })],
  [
    'busy',
    async core => {
      const recorded: Record<string, number> = {}
      for (const { type } of await core.query({ type: 'entries' })) recorded[type] = (recorded[type] ?? 0) + 1
      expect(recorded).toMatchObject({
        staffMemberAdded: 43,
        creditAccountAdded: 73,
        supplierAdded: 43,
        purchaseOrderCreated: 45,
        supplierPayment: 14,
        sale: 330,
        saleReturned: 45,
        saleVoided: 7,
        cashPayout: 45,
        repayment: 40,
        expiryChecked: 4,
        dispensing: 70,
        dispensingAuthorised: 8,
        dutyStarted: 10,
        dutyEnded: 10,
      })
      expect(await core.query({ type: 'tillSession' })).not.toBeNull()
      expect(await core.query({ type: 'expiredBatches' })).toMatchObject({ total: 61 })
      expect(await core.query({ type: 'expiringSoon', withinDays: 120 })).toMatchObject({ total: 63 })
      expect(await core.query({ type: 'unknownExpiry' })).toMatchObject({ total: 32 })
    },
  ],
  [
    'history',
    async (core, today) => {
      const saleOf = async (sort: 'newest' | 'oldest') => {
        const { rows, total } = await core.query({ type: 'pharmacySales', sort, limit: 1 })
        const { completedAt: at, lineNames } = rows[0]!
        return { total, day: calendarDateAt(at, 'Africa/Accra'), time: timeOfDayAt(at, 'Africa/Accra'), lineNames }
      }
      const first = { day: addCalendarDays(today, -35), time: '08:32', lineNames: ['Amoxicillin 500mg'] }
      expect(await saleOf('oldest')).toMatchObject(first)
      expect(await saleOf('newest')).toMatchObject({ total: 397, day: addCalendarDays(today, -1) })
      expect(await exceptionsOf(core)).not.toContain('tillVariance')
    },
  ],
  [
    'conflicts',
    async core => {
      const kinds = await exceptionsOf(core)
      for (const kind of [
        ...['lostChange', 'actionAfterRemoval', 'creditOvershoot', 'lateSyncCorrection', 'returnMismatch'],
        ...['newerVersion', 'unprojectable', 'clockSkew'],
      ]) {
        expect(kinds).toContain(kind)
      }
      const { rows: overshot } = await core.query({ type: 'exceptions', kind: 'creditOvershoot' })
      expect(overshot).toMatchObject([{ subject: 'Adom Transport Ltd', amount: 3800 }])
      expect(await core.query({ type: 'pharmacySettings' })).toMatchObject({ expiringSoonDays: 60 })
      expect(await core.query({ type: 'stockCounts', filter: 'finished' })).toMatchObject({ total: 1 })
    },
  ],
  [
    'fast-clock',
    async core => {
      const { rows } = await core.query({ type: 'exceptions', kind: 'clockDrift' })
      // Both PCs noted theirs at the same moment.
      expect(Object.fromEntries(rows.map(({ detail, count }) => [detail, count]))).toEqual({ own: 12, hub: -20 })
      expect(await core.query({ type: 'stockCounts', filter: 'finished' })).toMatchObject({ total: 1 })
    },
  ],
  [
    'catalogue-change',
    async core => {
      expect(await exceptionsOf(core)).toContain('catalogueChange')
      const { rows } = await core.query({ type: 'packLevelChanges' })
      expect(rows.map(({ name, changes }) => [name, changes])).toEqual([
        ['Amoxicillin', [{ name: 'strip', from: 10, to: null }]],
        ['Paracetamol', [{ name: 'box', from: 100, to: 120 }]],
      ])
    },
  ],
  [
    'product-merge',
    async core => {
      const { rows } = await core.query({ type: 'productMerges' })
      expect(rows).toMatchObject([
        { local: { name: 'Oral rehydration salts' }, product: { productId: 'contributed-demo-ors' }, via: 'product' },
      ])
      expect(rows[0]!.keptLevels).toEqual([{ name: 'box', baseUnits: 24, catalogueBaseUnits: 20 }])
    },
  ],
])('the demo "%s" is made once, in a new pharmacy', async (mode, looks) => {
  const said = vi.spyOn(console, 'log').mockImplementation(() => {})
  const folder = mkdtempSync(path.join(tmpdir(), 'demo-'))
  const today = calendarDateAt(Date.now(), 'Africa/Accra')
  const first = await start(folder, mode)
  expect(said.mock.calls.flat()).toEqual([expect.stringMatching(/^writer: added /)])
  expect(first.clock?.correctedNow() ?? Date.now()).toBeGreaterThan(Date.now() - 60_000)
  expect(await first.core.query({ type: 'session' })).toBeNull()
  await signInOwner(first.core)
  await looks(first.core, today)
  const entries = await first.core.query({ type: 'entries' })
  await first.close()

  const again = await start(folder, mode)
  expect((await again.core.query({ type: 'entries' })).length).toBe(entries.length)
  expect(said).toHaveBeenCalledOnce()
  await again.close()
  said.mockRestore()
  rmSync(folder, { recursive: true })
})
