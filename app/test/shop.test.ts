/**
 * The PCs of a shop, each the whole program with its window, on one switch. Nobody sets anything up, and whatever happens
 * to one of them, the others sell.
 */
import { cp, mkdtemp, rm, truncate, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import {
  type Goods,
  openCloudKey,
  openTill,
  publishCatalogue,
  sell,
  stockShelves,
  takeCatalogue,
} from '@corvessa/testing'
import { canHaveSwitch, openSwitch, type PcOnSwitch } from '@corvessa/testing/lan-switch'
import { childPid, type RunningProgram, startProgram } from '@corvessa/testing/program'
import { canHaveScreen, openScreen, type Screen } from '@corvessa/testing/screen'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import type { OwnChainView, PcList } from '../src/shared/writer-requests.ts'
import { program as file, openRecords, registerPcs } from '../src/testing.ts'
import { askWriter, pageCore } from './page-core.ts'

const PIN = '4071'
const IDS = ['a', 'b', 'c'] as const
type Id = (typeof IDS)[number]

interface Counter extends ReturnType<typeof pageCore> {
  program: RunningProgram
  page: Page
}

describe.skipIf(!canHaveSwitch() || !canHaveScreen())('a shop', () => {
  let folder: string
  let screen: Screen
  let shop: ReturnType<typeof openSwitch>
  let goods: Goods
  const pcs = new Map<Id, PcOnSwitch>()
  const counters = new Map<Id, Counter>()
  /** Every sale that was answered with its receipt number. */
  const sold = new Set<string>()

  const dataOf = (id: Id) => path.join(folder, id)

  const start = async (id: Id, nodeOptions = ''): Promise<Counter> => {
    const env = { ...screen.env, NODE_OPTIONS: nodeOptions }
    const program = await startProgram(file, { userData: dataOf(id), env, pc: pcs.get(id)! })
    const page = await program.page()
    await page.waitForFunction(
      async () => 'corvessaDevice' in window && (await corvessaDevice.call({ kind: 'status' })),
    )
    const counter = { program, page, ...pageCore(page) }
    counters.set(id, counter)
    return counter
  }
  const stop = async (id: Id) => {
    await counters.get(id)?.program.stop()
    counters.delete(id)
  }

  const open = async (id: Id) => {
    const counter = counters.get(id)!
    await vi.waitFor(async () => expect(await counter.core.query({ type: 'staff' })).toHaveLength(1), 30_000)
    await counter.core.execute({ type: 'signIn', staffMemberId: 'ama', pin: PIN })
    if (!(await counter.core.query({ type: 'tillSession' }))) await openTill(counter)
  }

  const sellAt = async (id: Id): Promise<string> => {
    const { receiptNumber } = await sell(counters.get(id)!, [{ ...goods, quantity: 1 }])
    sold.add(receiptNumber)
    return receiptNumber
  }
  /** People buy at these counters while this happens. */
  const whileSelling = async (ids: readonly Id[], happens: () => Promise<unknown>): Promise<void> => {
    let over = false
    const selling = ids.map(async id => {
      while (!over) {
        await sellAt(id)
        await wait(500)
      }
    })
    await happens().finally(() => {
      over = true
    })
    await Promise.all(selling)
  }

  const salesAt = async (id: Id): Promise<number> =>
    (await counters.get(id)!.core.query({ type: 'pharmacySales', limit: 1 })).total
  const allHoldAll = () =>
    expect
      .poll(() => Promise.all([...counters.keys()].map(salesAt)), { timeout: 120_000 })
      .toEqual([...counters.keys()].map(() => sold.size))

  const hubOf = (id: Id) =>
    counters
      .get(id)!
      .program.output()
      .match(/(?<=LAN sync through ).*|alone on the LAN/g)
      ?.at(-1)
  const hubIs = (hub: Id) =>
    expect
      .poll(() => [...counters.keys()].map(hubOf), { timeout: 120_000 })
      .toEqual([...counters.keys()].map(id => (id === hub ? 'this PC' : hub)))

  const ask = <Result>(id: Id, kind: 'ownChain' | 'pcs' | 'time') => askWriter<Result>(counters.get(id)!.page, { kind })
  /** The other PCs with which this one is connected. */
  const connectedTo = async (id: Id) =>
    (await ask<PcList>(id, 'pcs')).pcs.filter(pc => pc.on && !pc.thisPc).map(pc => pc.deviceId)

  beforeAll(async () => {
    folder = await mkdtemp(path.join(tmpdir(), 'shop-'))
    screen = await openScreen()
    shop = openSwitch()
    for (const id of IDS) pcs.set(id, shop.addPc())
    const cloud = openCloudKey()
    await registerPcs(Object.fromEntries(IDS.map(id => [id, dataOf(id)])), PIN, [cloud.timeKey])
    const records = await openRecords(dataOf('b'))
    await takeCatalogue(records, publishCatalogue(cloud, 50))
    await records.close()
    await Promise.all(IDS.map(id => start(id)))
  })
  afterAll(async () => {
    for (const id of [...counters.keys()]) await stop(id)
    shop?.close()
    await screen?.stop()
    await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
  })

  test('PCs find each other, choose one hub, and a sale on one is soon in the receipts of all', async () => {
    await open('a')
    const [soap] = await stockShelves(counters.get('a')!, ['Soap'], { quantity: 100_000 })
    goods = soap
    await hubIs('a')
    await Promise.all([open('b'), open('c')])
    /** Whether a sale made here is in everybody's receipts two seconds later. */
    const isSoonKnown = async (id: Id) => {
      const receiptNumber = await sellAt(id)
      await wait(2_000)
      const receipts = [...counters.values()].map(({ core }) => core.query({ type: 'pharmacySales' }))
      return (await Promise.all(receipts)).every(({ rows }) => rows.some(sale => sale.receiptNumber === receiptNumber))
    }
    for (const id of IDS) await expect.poll(() => isSoonKnown(id)).toBe(true) // a busy machine may miss it once
  })

  test('the newest Master Catalogue copy reaches all from the one PC that has it', async () => {
    for (const id of ['a', 'c'] as const) await counters.get(id)?.program.said('Master Catalogue copy 50 loaded')
  })

  test('a PC whose cable is pulled sells on, and then all hold what all sold', async () => {
    await whileSelling(IDS, async () => {
      pcs.get('b')?.unplug()
      await expect.poll(() => Promise.all(IDS.map(connectedTo)), { timeout: 60_000 }).toEqual([['c'], [], ['a']])
      pcs.get('b')?.plug()
    })
    await allHoldAll()
    await hubIs('a')
  })

  test('when the hub is switched off another PC takes its place, and gives it back', async () => {
    await whileSelling(['b', 'c'], async () => {
      await stop('a')
      await hubIs('b')
      await start('a')
      await hubIs('a')
    })
    await open('a')
    await allHoldAll()
  })

  test('a PC whose clock is wrong sells at the hub’s time', async () => {
    await stop('c')
    const shifted = path.join(folder, 'three-hours-ahead.mjs')
    await writeFile(shifted, 'const now = Date.now; Date.now = () => now() + 3 * 3_600_000\n')
    await start('c', `--import=${shifted}`)
    await hubIs('a')
    const timeOff = async () => Math.abs((await ask<{ now: number }>('c', 'time')).now - Date.now())
    await expect.poll(timeOff).toBeLessThan(60_000)
    await open('c')
    const receiptNumber = await sellAt('c')
    await allHoldAll()
    const { rows } = await counters.get('b')!.core.query({ type: 'pharmacySales' })
    const completedAt = rows.find(sale => sale.receiptNumber === receiptNumber)?.completedAt ?? 0
    expect(Math.abs(Date.now() - completedAt)).toBeLessThan(60_000)
  })

  describe('a PC gets its records back before it makes new ones, when they', () => {
    const older = () => path.join(folder, 'older')
    const database = () => path.join(dataOf('c'), 'pharmacy.db')
    const lastWritten = () => `${database()}-wal`

    beforeAll(async () => {
      await stop('c')
      await cp(dataOf('c'), older(), { recursive: true, filter: source => !source.includes('window') })
      await start('c')
      await open('c')
    })

    test.each<[string, () => Promise<unknown>]>([
      [
        'are put back to an older copy',
        async () => {
          await rm(lastWritten())
          await cp(older(), dataOf('c'), { recursive: true })
        },
      ],
      ['are empty', () => Promise.all([truncate(database()), rm(lastWritten())])],
      ['lack what was written last', () => rm(lastWritten())],
      ['are garbled where they were written last', () => writeFile(lastWritten(), 'x'.repeat(50_000), { flag: 'r+' })],
    ])('%s', async (_what, spoil) => {
      await whileSelling(IDS, () => wait(1_000))
      await allHoldAll()
      process.kill(await childPid(counters.get('c')!.program, 'Corvessa writer'), 'SIGKILL')
      await stop('c')
      await spoil()
      await whileSelling(['a', 'b'], async () => {
        await (await start('c')).program.said('own chain is behind')
        await expect.poll(async () => (await ask<OwnChainView>('c', 'ownChain')).state, { timeout: 120_000 }).toBe('ok')
      })
      await open('c')
      await sellAt('c')
      await allHoldAll()
    })
  })
})
