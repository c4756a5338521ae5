/** Whole programs and a cloud: an owner signs up, and further PCs come into the pharmacy. */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { type Goods, openTill, sell, stockShelves } from '@corvessa/testing'
import { answerLost, openCloud, SIGNUP, type StandInCloud } from '@corvessa/testing/cloud'
import { type RunningProgram, startProgram } from '@corvessa/testing/program'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { program as file } from '../src/testing.ts'
import { press } from './counter.ts'
import { pageCore } from './page-core.ts'

let cloud: StandInCloud
let folder: string
const running: RunningProgram[] = []

beforeAll(async () => {
  cloud = await openCloud()
  folder = await mkdtemp(path.join(tmpdir(), 'joining-'))
})
afterAll(async () => {
  for (const program of running) await program.stop()
  await cloud?.close()
  await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
})

const startPc = async (name: string): Promise<Page> => {
  const args = ['--e2e-hidden', `--cloud-url=${cloud.url}`]
  const program = await startProgram(file, { args, userData: path.join(folder, name) })
  running.push(program)
  const page = await program.page()
  page.setDefaultTimeout(30_000)
  return page
}

const heading = (page: Page, name: string) => page.getByRole('heading', { name }).waitFor()
const signInAtCounter = async (page: Page) => {
  await heading(page, 'Who’s at the counter?')
  await press(page, 'am', 'Enter', SIGNUP.pin, 'Enter')
  await heading(page, 'Open the till')
}

/** Sells one strip, and gives the sale. */
const sellOn = async (page: Page, goods: Goods): Promise<string> => {
  const pc = pageCore(page)
  await openTill(pc)
  return (await sell(pc, [{ ...goods, quantity: 1 }])).saleId
}
const knows = (page: Page, saleId: string) =>
  expect
    .poll(() => pageCore(page).core.query({ type: 'saleToReturn', saleId }), { timeout: 30_000 })
    .toMatchObject({ saleId })

test('an owner signs up and sells; a second PC joins by a code, and a third takes the place of the first', async () => {
  const first = await startPc('first')
  await heading(first, 'Sign up your pharmacy')
  const { businessName, pharmacyName, town, phone, ownerName, email, password, pin } = SIGNUP
  await press(first, businessName, 'Tab', pharmacyName, 'Tab', 'gr', 'Tab', town, 'Tab', 'Tab', phone, 'Tab', ownerName)
  await press(first, 'Tab', email, 'Tab', password, 'Tab', pin, 'Tab', pin)
  for (const no of await first.getByRole('radio', { name: 'No' }).all()) await no.check()
  const signUp = first.getByRole('button', { name: 'Sign up and set up this PC' })
  void cloud.next('/api/devices/register', answerLost)
  await signUp.click()
  await first.getByRole('alert').filter({ hasText: 'Corvessa can’t be reached.' }).waitFor()
  await signUp.click()
  await signInAtCounter(first) // what had been begun is finished without the password, for whoever stands there
  const [soap] = await stockShelves(pageCore(first), ['Soap'])
  const firstSale = await sellOn(first, soap)

  const second = await startPc('second')
  await second.getByRole('button', { name: 'I’ve signed up before' }).click()
  await second.getByRole('button', { name: 'Add this one with a code' }).click()
  cloud.approve(await second.getByText(/^[A-Z2-9]{4}-[A-Z2-9]{4}$/).innerText(), 'Back counter')
  await signInAtCounter(second)
  await knows(second, firstSale)
  const secondSale = await sellOn(second, soap)
  await knows(first, secondSale)

  const third = await startPc('third')
  await third.getByRole('button', { name: 'I’ve signed up before' }).click()
  await press(third, SIGNUP.email, 'Tab', SIGNUP.password, 'Enter')
  await third.getByRole('radio', { name: /^Replace PC AA/ }).check()
  await press(third, 'Enter')
  await signInAtCounter(third)
  await knows(third, secondSale)
  await knows(second, await sellOn(third, soap))
})
