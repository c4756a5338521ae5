/**
 * Whole programs and a cloud, on PCs whose clocks are years behind, and then put right: whatever a clock says, a sale is
 * dated by the time that the cloud or the hub has told.
 */
import { mkdtemp, rename, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { type Goods, openTill, sell, stockShelves } from '@corvessa/testing'
import { openCloud, SIGNUP, type StandInCloud } from '@corvessa/testing/cloud'
import { type RunningProgram, startProgram } from '@corvessa/testing/program'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { program as file } from '../src/testing.ts'
import { setUpByCall, signInAtCounter } from './owners-pc.ts'
import { pageCore } from './page-core.ts'
import '../src/page/kit/clients/bridges.ts'

const YEARS = 7 * 365 * 86_400_000
const NIGHT = 10 * 3_600_000

type Pc = 'hub' | 'follower'

let cloud: StandInCloud
let folder: string
const running = new Map<Pc, { program: RunningProgram; page: Page }>()
let soap: Goods

beforeAll(async () => {
  cloud = await openCloud()
  folder = await mkdtemp(path.join(tmpdir(), 'wrong-clocks-'))
  await writeFile(settable(), SETTABLE)
})
afterAll(async () => {
  for (const { program } of running.values()) await program.stop()
  await cloud?.close()
  await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
})

/** A PC's clocks: the one that people set, and the one that goes on while it sleeps. */
const SETTABLE = `
import { readFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import os from 'node:os'
const { now } = Date
const { uptime } = os
const read = () => JSON.parse(readFileSync(process.env.PC_CLOCK, 'utf8'))
Date.now = () => now() + read().wrong + read().slept
os.uptime = () => uptime() + read().slept / 1000
syncBuiltinESMExports()
`
const settable = () => path.join(folder, 'settable-clock.mjs')
const clockOf = (pc: Pc) => path.join(folder, `${pc}.json`)
/** In one piece: the programs read it at any moment. */
const setClock = async (pc: Pc, { wrong = 0, slept = 0 }) => {
  await writeFile(`${clockOf(pc)}.next`, JSON.stringify({ wrong, slept }))
  await rename(`${clockOf(pc)}.next`, clockOf(pc))
}

const start = async (pc: Pc): Promise<Page> => {
  const program = await startProgram(file, {
    args: ['--e2e-hidden', `--cloud-url=${cloud.url}`, `--lan-folder=${path.join(folder, 'lan')}`],
    userData: path.join(folder, pc),
    env: { ...process.env, NODE_OPTIONS: `--import=${settable()}`, PC_CLOCK: clockOf(pc) },
  })
  const page = await program.page()
  running.set(pc, { program, page })
  return page
}

/** How far the date of a sale made now is off the true time, in minutes. */
const saleIsOff = async (pc: Pc, slept = 0): Promise<number> => {
  const counter = pageCore(running.get(pc)!.page)
  if (!(await counter.core.query({ type: 'tillSession' }))) await openTill(counter)
  const { receiptNumber } = await sell(counter, [{ ...soap, quantity: 1 }])
  const { rows } = await counter.core.query({ type: 'pharmacySales' })
  const { completedAt } = rows.find(sale => sale.receiptNumber === receiptNumber)!
  return Math.round(Math.abs(completedAt - Date.now() - slept) / 60_000)
}

test('sales are dated right on PCs whose clocks are wrong, put right, and asleep for a night', async () => {
  await setClock('hub', { wrong: -YEARS })
  const first = await start('hub')
  await setUpByCall(first, { kind: 'signUp', form: SIGNUP })
  await first.getByRole('heading', { name: 'Open the till' }).waitFor()
  ;[soap] = await stockShelves(pageCore(first), ['Soap'])
  await expect.poll(() => saleIsOff('hub')).toBe(0)

  await setClock('follower', { wrong: -YEARS })
  const second = await start('follower')
  const { email, password } = SIGNUP
  await setUpByCall(second, { kind: 'signIn', email, password })
  await setUpByCall(second, { kind: 'replaceOrAdd', replaces: null })
  await signInAtCounter(second)
  await running.get('follower')!.program.said('LAN sync through')
  await expect.poll(() => saleIsOff('follower')).toBe(0)

  cloud.goAway()
  for (const pc of ['hub', 'follower'] as const) {
    await setClock(pc, {})
    expect([pc, await saleIsOff(pc)]).toEqual([pc, 0])
  }
  await running.get('hub')!.program.stop()
  running.delete('hub')
  await setClock('follower', { slept: NIGHT })
  expect(await saleIsOff('follower', NIGHT)).toBe(0)
})
