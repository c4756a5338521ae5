/** Whole programs and a cloud: a computer whose PC was retired becomes a new one, in its pharmacy and then in another. */
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { CloudClient } from '@corvessa/cloud'
import { openTill, sell, stockShelves } from '@corvessa/testing'
import { openCloud, SIGNUP, type StandInCloud } from '@corvessa/testing/cloud'
import { type RunningProgram, startProgram } from '@corvessa/testing/program'
import { chromium, type Page } from 'playwright-core'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { DeviceCall } from '../src/shared/device-setup.ts'
import type { WriterRequest } from '../src/shared/writer-requests.ts'
import { program as file } from '../src/testing.ts'
import { setUpByCall, signInAtCounter } from './owners-pc.ts'
import { pageCore } from './page-core.ts'
import '../src/page/kit/clients/bridges.ts'

/**
 * A new cloud and a new folder are made for each test. `running` holds the latest program that
 * `start` launched, so afterEach can stop that one and no earlier one: a test has to end a program
 * before it starts the next.
 */
let cloud: StandInCloud
let userData: string
let running: RunningProgram | undefined

beforeEach(async () => {
  cloud = await openCloud()
  userData = await mkdtemp(path.join(tmpdir(), 'afresh-'))
})
afterEach(async () => {
  await running?.stop()
  await cloud?.close()
  // The folder can go once the program has stopped. `force` lets a folder that was not made pass,
  // and the retries wait out files that the system still holds for a moment after the program's
  // end.
  for (const folder of [userData, `${userData}-chain`]) {
    await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
  }
})

/**
 * Each start in a test gets the same `userData`, so the next program finds what the one before it
 * left on the computer. That is what makes it the same computer, whichever PC it becomes.
 */
const start = async (): Promise<Page> => {
  running = await startProgram(file, { args: ['--e2e-hidden', `--cloud-url=${cloud.url}`], userData })
  const page = await running.page()
  return page
}
/**
 * The request goes in as an argument because the function runs inside the page, where this file's
 * variables can't be reached.
 */
const call = (page: Page, asked: DeviceCall) => page.evaluate(one => corvessaDevice.call(one), asked)
const ask = (page: Page, asked: WriterRequest) => page.evaluate(one => corvessaWriter.call(one), asked)
const heading = (page: Page, name: string) => page.getByRole('heading', { name }).waitFor()

/**
 * Retires the PC as its Owner would from elsewhere, straight at the cloud. The PC isn't told by
 * this, so `hearsOfIt` has to follow. It takes the cloud's first pharmacy, which is the one that
 * SIGNUP opened.
 */
const retire = async (deviceId: string) => {
  const client = new CloudClient({ baseUrl: cloud.url })
  const token = await client.ownerSignIn(SIGNUP.email, SIGNUP.password)
  await client.retirePc(token, cloud.accounts.pharmacies[0]!.pharmacyId, deviceId, 'lost')
}

/** Has the PC ask the cloud until it knows that it was retired. */
const hearsOfIt = async (page: Page) => {
  // The connecting is started without waiting for it, and what the PC knows by then is read at
  // once. A failed attempt is dropped, since the next poll makes another; news that arrives
  // between two polls is seen by the later one.
  const told = async () => {
    void ask(page, { kind: 'backupConnect' }).catch(() => {})
    return ask(page, { kind: 'ownRetirement' })
  }
  await expect.poll(told, { interval: 500 }).toMatchObject({ result: { reason: 'lost' } })
}

const afreshButton = (page: Page) => page.getByRole('button', { name: 'Set it up afresh' })

/** Sets the PC up afresh: the program ends, and starts by itself at the welcome. That second program is ended too. */
const setUpAfresh = async (page: Page, answerQuestion = () => afreshButton(page).last().click()) => {
  const portFile = path.join(userData, 'window/DevToolsActivePort')
  // The old port file has to go before the click. Otherwise the wait below could read the port of
  // the program that is ending and connect to that one.
  await rm(portFile)
  await afreshButton(page).click()
  await answerQuestion()
  expect(await running?.ended).toBe(0)
  // While the file is missing or its first line is unfinished, this throws and is tried again, for
  // up to two minutes. The pattern wants the line's end after the digits, so “92” of a
  // half-written “9222” isn't taken for a port.
  const port = await vi.waitFor(async () => (await readFile(portFile, 'utf8')).match(/^\d+(?=\n)/)![0], 120_000)
  const again = (await chromium.connectOverCDP(`http://127.0.0.1:${port}`)).contexts()[0]!.pages()[0]!
  await heading(again, 'Sign in to set up this PC') // its Owner has signed up before
  // `running` still stands for the program that ended, so afterEach couldn't stop this one. It has
  // to be gone before the test starts the next program in the same folder.
  await again.close()
}

test('a retired PC is set up afresh by an Owner: its pharmacy’s records are there, and another’s don’t meet them', async () => {
  const first = await start()
  await setUpByCall(first, { kind: 'signUp', form: SIGNUP })
  await heading(first, 'Open the till') // who has just signed up is signed in
  const shop = pageCore(first)
  const [soap] = await stockShelves(shop, ['Soap'])
  await openTill(shop)
  // With the cloud away before the sale, the sale stays on this PC alone. It is the “1 sale” that
  // the warning counts further down.
  cloud.goAway()
  const { saleId } = await sell(shop, [{ ...soap, quantity: 1 }])
  const refused = { ok: false, failure: { code: 'refused' } }
  // Refused for an Owner who is signed in, because the PC isn't retired yet. The same call is
  // refused again below for the opposite reason: the PC is retired by then, but nobody is signed
  // in.
  expect(await call(first, { kind: 'setUpAfresh' })).toEqual(refused)

  cloud.comeBack()
  const [pharmacy] = cloud.accounts.pharmacies
  await retire(pharmacy!.pcs[0]!.deviceId)
  await hearsOfIt(first)
  await shop.core.execute({ type: 'signOut' })
  expect(await call(first, { kind: 'setUpAfresh' })).toEqual(refused)
  const [ama] = await shop.core.query({ type: 'staff' })
  await shop.core.execute({ type: 'signIn', staffMemberId: ama!.staffMemberId, pin: SIGNUP.pin })
  await first.getByText(/^This PC still holds 1 sale and \d+ changes that it couldn’t send\./).waitFor()
  await setUpAfresh(first)
  // This reads the chain of the first PC's device, also after a second PC has joined. The later
  // poll for one sale therefore shows that it arrived in the earlier PC's chain and not in the new
  // one's.
  const sales = () => pharmacy!.log.chains.get(pharmacy!.pcs[0]!.deviceId)?.filter(({ type }) => type === 'sale')
  expect(sales()).toEqual([])

  const second = await start()
  const { email, password } = SIGNUP
  await setUpByCall(second, { kind: 'signIn', email, password })
  await signInAtCounter(second)
  // The cloud had no such sale when the first program ended, so it can only come from what that
  // program left on this computer.
  expect(await pageCore(second).core.query({ type: 'saleToReturn', saleId })).toMatchObject({ saleId })
  expect(await ask(second, { kind: 'ownRetirement' })).toEqual({ ok: true, result: null })
  expect(await ask(second, { kind: 'saleStart' })).toMatchObject({ ok: true })
  // What the earlier PC could not send any more, the new one sends.
  await expect.poll(sales).toHaveLength(1)

  await retire(pharmacy!.pcs[1]!.deviceId)
  await hearsOfIt(second)
  await setUpAfresh(second)
  const third = await start()
  // Another email opens a second pharmacy in the same cloud, on the same computer and in the same
  // folder. The sale's id must then lead nowhere, although files from before still lie there.
  await setUpByCall(third, { kind: 'signUp', form: { ...SIGNUP, email: 'ama@elsewhere.test' } })
  await heading(third, 'Open the till')
  await expect(pageCore(third).core.query({ type: 'saleToReturn', saleId })).rejects.toThrow('No Sale')
  expect(await readdir(userData)).toEqual(
    expect.arrayContaining(['device-AA.sealed', 'device-AB.sealed', 'pharmacy-AB.db', 'pharmacy.db']),
  )
})

test('a pharmacy’s only PC that has lost records which nobody else has goes on as a new one', async () => {
  const first = await start()
  await setUpByCall(first, { kind: 'signUp', form: SIGNUP })
  await heading(first, 'Open the till')
  const shop = pageCore(first)
  const [soap] = await stockShelves(shop, ['Soap'])
  const { pcs, log } = cloud.accounts.pharmacies[0]!
  const { deviceId } = pcs[0]!
  // Nothing may be left to send before the chain is counted. Otherwise entries still on their way
  // would make `sent` too small, and the comparison at the end would fail.
  await expect.poll(() => ask(first, { kind: 'backup' })).toMatchObject({ result: { entries: 0 } })
  const sent = log.chains.get(deviceId)!.length
  cloud.goAway()
  await openTill(shop)
  await sell(shop, [{ ...soap, quantity: 1 }])
  await running!.stop()
  // The program is stopped before its database is removed. The prefix also takes files whose names
  // go on after “pharmacy.db”, while the rest of the folder stays, so the PC still knows who it is
  // but has lost its records.
  for (const name of await readdir(userData)) if (name.startsWith('pharmacy.db')) await rm(path.join(userData, name))

  cloud.comeBack()
  const second = await start()
  await heading(second, 'Some of this PC’s records are missing')
  expect(await call(second, { kind: 'setUpAfresh' })).toMatchObject({ failure: { code: 'refused' } })
  // Nobody can sign in at the counter here, so the question asks for the Owner's email and
  // password instead. A wrong password must leave the form open for another try, and `fill`
  // replaces what was typed before.
  await setUpAfresh(second, async () => {
    const signIn = async (password: string) => {
      await second.getByLabel('Email').fill(SIGNUP.email)
      await second.getByLabel('Password').fill(password)
      await second.keyboard.press('Enter')
    }
    await signIn('another one')
    await second.getByText('That email and password don’t match.').waitFor()
    await signIn(SIGNUP.password)
  })

  const third = await start()
  const { email, password } = SIGNUP
  await setUpByCall(third, { kind: 'signIn', email, password })
  // Whether this call answers or fails is left aside. The sign-in at the counter that follows is
  // what shows that the setup went through.
  await third
    .evaluate(one => corvessaDevice.call(one), { kind: 'replaceOrAdd', replaces: deviceId } as const)
    .catch(() => {})
  await signInAtCounter(third)
  const again = pageCore(third)
  await openTill(again)
  await sell(again, [{ ...soap, quantity: 1 }])
  // The new PC has sold something by now, yet the lost PC's chain is exactly as long as before:
  // the new one doesn't write on in it.
  expect(log.chains.get(deviceId)).toHaveLength(sent)
})
