/** What the counter is told of its PC's background work, and how it answers, by keyboard. */

import { openBrowser } from '@corvessa/testing/counter-page'
import type { Browser } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { UpdateView } from '../src/shared/updates.ts'
import { expectUsable, press, untilRead } from './counter.ts'
import { openToldPage } from './told-page.ts'

let browser: Browser

beforeAll(async () => {
  browser = await openBrowser()
})
afterAll(() => browser?.close())

const ready = { state: 'ready', version: '2.4.0', tillOpen: false, notNow: null } satisfies UpdateView

test('while somebody sells no strip comes; afterwards they see how things stand', async () => {
  const counter = await openToldPage(browser)
  const { page, says, later } = counter
  const strips = page.getByRole('status')
  await press(page, 'parac', 'Enter')
  await page.getByRole('button', { name: 'Cash' }).and(page.locator(':enabled')).waitFor()
  says.heldEntries = { count: 1 }
  says.update = { ...ready, tillOpen: true }
  counter.notReaching = true
  counter.asked.length = 0
  await later()
  await expect.poll(() => counter.asked).toEqual(expect.arrayContaining(['heldEntries', 'update', 'lanListening']))
  await later()
  expect(await strips.filter({ hasText: /sent yet|update|other PCs/ }).count()).toBe(0)

  await press(page, 'F1', 'Enter')
  await page.getByText('Type or scan to start the next Sale').waitFor()
  expect(await strips.filter({ hasText: /sent yet|update|other PCs/ }).count()).toBe(0)
  await press(page, 'x')
  for (const text of [
    '1 Entry can’t be sent yet.',
    'It installs when Corvessa closes, once the till is closed.',
    'This PC can’t reach your other PCs.',
  ]) {
    await strips.filter({ hasText: text }).waitFor()
  }
  await expectUsable(page)
  await page.getByRole('button', { name: 'See how to fix it' }).focus()
  await press(page, 'Enter')
  await page.getByRole('heading', { name: 'PCs' }).waitFor()
  await counter.close()
})

test('somebody who signs in may have the update installed first, and is told why it waits', async () => {
  const counter = await openToldPage(browser)
  const { page, says, pc, later } = counter
  const strip = page.getByRole('status')
  const restart = page.getByRole('button', { name: 'Restart and update' })
  await pc.core.execute({ type: 'signOut' })
  says.update = ready
  await page.reload()
  await restart.waitFor()
  await expectUsable(page)

  await restart.focus()
  await press(page, 'Enter')
  await strip.filter({ hasText: 'Getting ready to restart…' }).waitFor()
  expect(counter.asked).toContain('updateNow')
  expect(await restart.isDisabled()).toBe(true)
  says.update = { ...ready, notNow: 'tillOpen' } // it was, when somebody asked before
  await later(2000)
  await strip.filter({ hasText: 'or restart now' }).waitFor()
  says.update = { ...ready, notNow: 'backup' }
  await later()
  await strip.filter({ hasText: 'couldn’t be saved' }).waitFor()

  await restart.focus()
  await press(page, 'Enter')
  await strip.filter({ hasText: 'Getting ready to restart…' }).waitFor()
  counter.refuses = 'updating'
  await later(2000)
  await strip.filter({ hasText: 'Corvessa closes and opens again in about a minute.' }).waitFor()
  await counter.close()
})

test('who sells before all records have come to a new PC is told so until they have', async () => {
  const counter = await openToldPage(browser)
  const { page, says, later } = counter
  const strip = page.getByRole('status').filter({ hasText: 'This PC doesn’t have all records yet.' })
  says.arriving = { held: 13_007, of: 35_098 }
  await page.reload()
  await strip.filter({ hasText: '13,007 of 35,098' }).waitFor()
  says.arriving = { held: 35_000, of: 35_098 }
  await later()
  await strip.filter({ hasText: '35,000 of 35,098' }).waitFor()
  says.arriving = null
  await later()
  await strip.waitFor({ state: 'detached' })
  counter.asked.length = 0
  await later()
  await expect.poll(() => counter.asked).toContain('heldEntries')
  expect(counter.asked).not.toContain('arriving')
  await counter.close()
})

test('who may decide doesn’t wait for the PC that this one replaces', async () => {
  const counter = await openToldPage(browser)
  const { page, says, later } = counter
  const replacing = { prefix: 'AA', name: null, state: 'draining', reachable: false, retireAsked: false } as const
  says.replacing = replacing
  await page.reload()
  const dontWait = page.getByRole('button', { name: 'Don’t wait' })
  await dontWait.focus()
  await press(page, 'Enter')
  await page.getByRole('alertdialog', { name: 'Retire PC AA without waiting?' }).waitFor()
  await expectUsable(page)
  says.replaceNow = { ...replacing, retireAsked: true }
  await press(page, 'Enter')
  await page.getByRole('status').filter({ hasText: 'Retiring it now.' }).waitFor()
  expect(await dontWait.count()).toBe(0)

  says.replacing = null
  await later()
  await page.getByText('Replacing PC AA').waitFor({ state: 'detached' })
  counter.asked.length = 0
  await later()
  await expect.poll(() => counter.asked).toContain('heldEntries')
  expect(counter.asked).not.toContain('replacing')

  await counter.pc.signIn('seller')
  says.replacing = replacing
  await page.reload()
  await page.getByText('Replacing PC AA').waitFor()
  expect(await dontWait.count()).toBe(0)
  await counter.close()
})

test('a PC that was retired records the sale under way and begins no other; its Owner sets it up afresh', async () => {
  const counter = await openToldPage(browser)
  const { page, says, later, pc } = counter
  const retired = page.getByRole('heading', { name: 'This PC was retired' })
  await press(page, 'parac', 'Enter')
  await page.getByRole('button', { name: 'Cash' }).and(page.locator(':enabled')).waitFor()
  says.ownRetirement = { at: Date.UTC(2026, 6, 17, 23, 30), reason: 'stolen', replacedBy: null }
  await later()
  await press(page, 'Control+2')
  await page.getByRole('status').filter({ hasText: 'It was reported stolen on 17 Jul 2026.' }).waitFor()
  await press(page, 'Control+1', 'F1', 'Enter')
  await page.getByText('Type or scan to start the next Sale').waitFor()
  expect((await pc.core.query({ type: 'tillSales' })).rows).toHaveLength(1)
  await press(page, 'p')
  await retired.waitFor()
  await expectUsable(page)

  const afresh = page.getByRole('button', { name: 'Set it up afresh' })
  await afresh.focus()
  await press(page, 'Enter', 'Escape')
  expect(counter.asked).not.toContain('setUpAfresh')
  /** A double Enter asks, and doesn't answer. */
  const askAndConfirm = async () => {
    await press(page, 'Enter')
    await untilRead(page)
    await press(page, 'Enter')
  }
  await askAndConfirm()
  await page.getByRole('alert').filter({ hasText: 'couldn’t be set up afresh' }).waitFor()
  counter.setUp = () => ({ ok: true, status: { kind: 'unregistered', codes: true } })
  await askAndConfirm()
  await expect.poll(() => counter.asked.filter(kind => kind === 'setUpAfresh')).toHaveLength(2)

  await pc.signIn('seller')
  await page.reload()
  await page.getByText('Sell on the pharmacy’s other PCs.').waitFor()
  expect(await page.getByRole('main').getByRole('button').count()).toBe(0)
  await counter.close()
})
