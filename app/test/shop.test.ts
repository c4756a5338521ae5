/**
 * Nobody sets anything up between the PCs of a shop, and whatever happens to one of them, the others sell.
 */
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { canHaveShop, IDS, openShop, type Shop } from './shop.ts'

describe.skipIf(!canHaveShop())('a shop', () => {
  let shop: Shop

  beforeAll(async () => {
    shop = await openShop()
  })
  afterAll(() => shop?.close())

  test('PCs find each other, choose one hub, and a sale on one is soon in the receipts of all', async () => {
    await shop.openForTrade()
    /** Whether a sale made here is in everybody's receipts two seconds later. */
    const isSoonKnown = async (id: (typeof IDS)[number]) => {
      const receiptNumber = await shop.sellAt(id)
      await wait(2_000)
      const receipts = [...shop.counters.values()].map(({ core }) => core.query({ type: 'pharmacySales' }))
      return (await Promise.all(receipts)).every(({ rows }) => rows.some(sale => sale.receiptNumber === receiptNumber))
    }
    for (const id of IDS) await expect.poll(() => isSoonKnown(id)).toBe(true) // a busy machine may miss it once
  })

  test('the newest Master Catalogue copy reaches all from the one PC that has it', async () => {
    for (const id of ['a', 'c'] as const) await shop.counters.get(id)?.program.said('Master Catalogue copy 50 loaded')
  })

  test('a PC whose cable is pulled sells on, and then all hold what all sold', async () => {
    await shop.whileSelling(IDS, async () => {
      shop.pcs.get('b')?.unplug()
      await expect.poll(() => Promise.all(IDS.map(shop.connectedTo))).toEqual([['c'], [], ['a']])
      shop.pcs.get('b')?.plug()
    })
    await shop.allHoldAll()
    await shop.hubIs('a')
  })

  test('when the hub is switched off another PC takes its place, and gives it back', async () => {
    await shop.whileSelling(['b', 'c'], async () => {
      await shop.stop('a')
      await shop.hubIs('b')
      await shop.start('a')
      await shop.hubIs('a')
    })
    await shop.open('a')
    await shop.allHoldAll()
  })

  test('a PC whose clock is wrong sells at the hub’s time', async () => {
    await shop.stop('c')
    const shifted = path.join(shop.folder, 'three-hours-ahead.mjs')
    await writeFile(shifted, 'const now = Date.now; Date.now = () => now() + 3 * 3_600_000\n')
    await shop.start('c', `--import=${shifted}`)
    await shop.hubIs('a')
    const timeOff = async () => Math.abs((await shop.ask<{ now: number }>('c', 'time')).now - Date.now())
    await expect.poll(timeOff).toBeLessThan(60_000)
    await shop.open('c')
    const receiptNumber = await shop.sellAt('c')
    await shop.allHoldAll()
    const { rows } = await shop.counters.get('b')!.core.query({ type: 'pharmacySales' })
    const completedAt = rows.find(sale => sale.receiptNumber === receiptNumber)?.completedAt ?? 0
    expect(Math.abs(Date.now() - completedAt)).toBeLessThan(60_000)
  })
})
