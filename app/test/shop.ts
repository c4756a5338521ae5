/** The PCs of a shop, each the whole program with its window, on one switch. */
import { mkdtemp, rm } from 'node:fs/promises'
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
import { type RunningProgram, startProgram } from '@corvessa/testing/program'
import { canHaveScreen, openScreen } from '@corvessa/testing/screen'
import type { Page } from 'playwright-core'
import { expect, vi } from 'vitest'
import type { PcList } from '../src/shared/writer-requests.ts'
import { program as file, openRecords, registerPcs } from '../src/testing.ts'
import { askWriter, pageCore } from './page-core.ts'

const PIN = '4071'
export const IDS = ['a', 'b', 'c'] as const
type Id = (typeof IDS)[number]

interface Counter extends ReturnType<typeof pageCore> {
  program: RunningProgram
  page: Page
}

export const canHaveShop = () => canHaveSwitch() && canHaveScreen()

export type Shop = Awaited<ReturnType<typeof openShop>>

/** All three are started, and nobody has signed in. The second holds a Master Catalogue copy that the others lack. */
export const openShop = async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'shop-'))
  const screen = await openScreen()
  const shop = openSwitch()
  const pcs = new Map<Id, PcOnSwitch>(IDS.map(id => [id, shop.addPc()]))
  const counters = new Map<Id, Counter>()
  /** Every sale that was answered with its receipt number. */
  const sold = new Set<string>()
  let goods: Goods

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
    await vi.waitFor(async () => expect(await counter.core.query({ type: 'staff' })).toHaveLength(1), 120_000)
    await counter.core.execute({ type: 'signIn', staffMemberId: 'ama', pin: PIN })
    if (!(await counter.core.query({ type: 'tillSession' }))) await openTill(counter)
  }

  const sellAt = async (id: Id): Promise<string> => {
    const { receiptNumber } = await sell(counters.get(id)!, [{ ...goods, quantity: 1 }])
    sold.add(receiptNumber)
    return receiptNumber
  }
  /** Sells at these counters for as long as `happens` takes. */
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
    expect.poll(() => Promise.all([...counters.keys()].map(salesAt))).toEqual([...counters.keys()].map(() => sold.size))

  const hubOf = (id: Id) =>
    counters
      .get(id)!
      .program.output()
      .match(/(?<=LAN sync through ).*|alone on the LAN/g)
      ?.at(-1)
  const hubIs = (hub: Id) =>
    vi.waitFor(
      () =>
        expect([...counters.keys()].map(hubOf)).toEqual([...counters.keys()].map(id => (id === hub ? 'this PC' : hub))),
      120_000,
    )

  const ask = <Result>(id: Id, kind: 'ownChain' | 'pcs' | 'time') => askWriter<Result>(counters.get(id)!.page, { kind })
  /** The other PCs with which this one is connected. */
  const connectedTo = async (id: Id) =>
    (await ask<PcList>(id, 'pcs')).pcs.filter(pc => pc.on && !pc.thisPc).map(pc => pc.deviceId)

  /** Puts something to sell on the shelves, once the PCs have found each other. */
  const openForTrade = async () => {
    await open('a')
    const [soap] = await stockShelves(counters.get('a')!, ['Soap'], { quantity: 100_000 })
    goods = soap
    await hubIs('a')
    await Promise.all([open('b'), open('c')])
  }

  const close = async () => {
    for (const id of [...counters.keys()]) await stop(id)
    shop.close()
    await screen.stop()
    await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
  }

  try {
    const cloud = openCloudKey()
    await registerPcs(Object.fromEntries(IDS.map(id => [id, dataOf(id)])), PIN, [cloud.timeKey])
    const records = await openRecords(dataOf('b'))
    await takeCatalogue(records, publishCatalogue(cloud, 50))
    await records.close()
    await Promise.all(IDS.map(id => start(id)))
  } catch (error) {
    await close()
    throw error
  }

  return {
    folder,
    pcs,
    counters,
    dataOf,
    start,
    stop,
    open,
    openForTrade,
    sellAt,
    whileSelling,
    allHoldAll,
    hubIs,
    ask,
    connectedTo,
    close,
  }
}
