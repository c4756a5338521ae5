import { cp, rm, truncate, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { childPid } from '@corvessa/testing/program'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import type { OwnChainView } from '../src/shared/writer-requests.ts'
import { canHaveShop, IDS, openShop, type Shop } from './shop.ts'

describe.skipIf(!canHaveShop())('a PC gets its records back before it makes new ones, when they', () => {
  let shop: Shop
  const older = () => path.join(shop.folder, 'older')
  const database = () => path.join(shop.dataOf('c'), 'pharmacy.db')
  const lastWritten = () => `${database()}-wal`

  beforeAll(async () => {
    shop = await openShop()
    await shop.openForTrade()
    await shop.stop('c')
    await cp(shop.dataOf('c'), older(), { recursive: true, filter: source => !source.includes('window') })
    await shop.start('c')
    await shop.open('c')
  })

  afterAll(() => shop?.close())

  test.each<[string, () => Promise<unknown>]>([
    [
      'are put back to an older copy',
      async () => {
        await rm(lastWritten())
        await cp(older(), shop.dataOf('c'), { recursive: true })
      },
    ],
    ['are empty', () => Promise.all([truncate(database()), rm(lastWritten())])],
    [
      'can’t be read at all',
      async () => {
        await writeFile(database(), 'x'.repeat(50_000), { flag: 'r+' })
        await expect(shop.start('c')).rejects.toThrow()
      },
    ],
    ['lack what was written last', () => rm(lastWritten())],
    ['are garbled where they were written last', () => writeFile(lastWritten(), 'x'.repeat(50_000), { flag: 'r+' })],
  ])('%s', async (_what, spoil) => {
    await shop.whileSelling(IDS, () => wait(1_000))
    const text = await shop.sellAt('c')
    const knowsIt = async (id: 'a' | 'b') =>
      (await shop.counters.get(id)!.core.query({ type: 'pharmacySales', text })).total === 1
    await expect
      .poll(async () => {
        // In a quiet moment it would move what it wrote last into its place, and lose nothing.
        await shop.counters.get('c')!.core.execute({ type: 'recordAskedNotStocked', word: 'syrup', count: 1 })
        return Promise.all([knowsIt('a'), knowsIt('b')])
      })
      .toEqual([true, true])
    process.kill(await childPid(shop.counters.get('c')!.program, 'Corvessa writer'), 'SIGKILL')
    await shop.stop('c')
    await spoil()
    await shop.whileSelling(['a', 'b'], async () => {
      await (await shop.start('c')).program.said('own chain is behind')
      await expect.poll(async () => (await shop.ask<OwnChainView>('c', 'ownChain')).state).toBe('ok')
    })
    await shop.open('c')
    await shop.sellAt('c')
    await shop.allHoldAll()
  })
})
