/**
 * Whole programs and a cloud: how PCs come into a pharmacy, and how one takes the place of another. In the middle of each
 * step the internet goes, and the power: the owner gets to the end all the same, at worst by signing in again.
 */
import { mkdtemp, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { type Goods, openTill, sell, stockShelves } from '@corvessa/testing'
import { answerLost, cutOff, openCloud, SIGNUP, type StandInCloud, type Trouble } from '@corvessa/testing/cloud'
import { type RunningProgram, startProgram } from '@corvessa/testing/program'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { program as file } from '../src/testing.ts'
import { press, untilRead } from './counter.ts'
import { signInAtCounter } from './owners-pc.ts'
import { askWriter, pageCore } from './page-core.ts'

type Pc = 'first' | 'second' | 'third' | 'fourth'

let cloud: StandInCloud
let folder: string
const programs = {} as Record<Pc, RunningProgram>
const pages = {} as Record<Pc, Page>
let soap: Goods

beforeAll(async () => {
  cloud = await openCloud()
  folder = await mkdtemp(path.join(tmpdir(), 'joining-'))
})
afterAll(async () => {
  for (const program of Object.values(programs)) await program.stop()
  await cloud?.close()
  await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
})

const dataOf = (pc: Pc) => path.join(folder, pc)
/** The file that holds the path for the next file dialog. */
const picked = () => path.join(folder, 'picked')

const start = async (pc: Pc): Promise<Page> => {
  const args = ['--e2e-hidden', `--cloud-url=${cloud.url}`, `--dialog-answer=${picked()}`]
  // The others have nothing but the cloud.
  if (pc === 'first' || pc === 'second') args.push(`--lan-folder=${path.join(folder, 'lan')}`)
  programs[pc] = await startProgram(file, { args, userData: dataOf(pc) })
  pages[pc] = await programs[pc].page()
  return pages[pc]
}

const cutPower = (pc: Pc) => void programs[pc].process.kill('SIGKILL')
const startAfterPowerCut = async (pc: Pc): Promise<Page> => {
  await programs[pc].ended
  return start(pc)
}
/** Makes trouble for the next call of this kind, and has these things happen before its answer is lost. */
const amid = (call: 'devices/register' | 'devices/pairing/pickup', trouble: Trouble, ...happens: (() => void)[]) =>
  void cloud.next(`/api/${call}`, async (answer, asked) => {
    await trouble(answer, asked)
    for (const event of happens) event()
    return null
  })

const says = (page: Page, text: string) => page.getByRole('alert').filter({ hasText: text }).waitFor()
const signInAsOwner = async (page: Page) => {
  await page.getByRole('button', { name: 'I’ve signed up before' }).click()
  await page.getByLabel('Email').fill(SIGNUP.email)
  await page.getByLabel('Password').fill(SIGNUP.password)
  await press(page, 'Enter')
}

const askCode = async (pc: Pc) => {
  await pages[pc].getByRole('button', { name: 'I’ve signed up before' }).click()
  await pages[pc].getByRole('button', { name: 'Add this one with a code' }).click()
}
const approveCode = async (pc: Pc, name: string) =>
  cloud.approve(await pages[pc].getByText(/^[A-Z2-9]{4}-[A-Z2-9]{4}$/).innerText(), name)

const openPcs = async (pc: Pc) => {
  await press(pages[pc], 'Control+6')
  await pages[pc].getByRole('tab', { name: 'PCs' }).click()
}

/** Brings records back on the third PC, from the file that is picked there. */
const recover = async (button: string, from: string, says: string) => {
  await writeFile(picked(), from)
  await pages.third.getByRole('button', { name: button }).click()
  await pages.third.getByText(says).waitFor()
}

/** Sells one strip, and gives the receipt's number. */
const sellOn = async (pc: Pc): Promise<string> => {
  const counter = pageCore(pages[pc])
  if (!(await counter.core.query({ type: 'tillSession' }))) await openTill(counter)
  return (await sell(counter, [{ ...soap, quantity: 1 }])).receiptNumber
}
const salesOn = async (pc: Pc): Promise<string[]> => {
  const { rows } = await pageCore(pages[pc]).core.query({ type: 'pharmacySales' })
  return rows.map(({ receiptNumber }) => receiptNumber).sort()
}
/** Waits until the PC has these sales and no others. */
const holds = (pc: Pc, sales: string[]) => expect.poll(() => salesOn(pc)).toEqual([...sales].sort())

test('an owner signs up and sells, and a second PC joins by a code', async () => {
  const page = await start('first')
  const { businessName, pharmacyName, town, phone, ownerName, email, password, pin } = SIGNUP
  const typed = {
    'Business name': businessName,
    Town: town,
    'Pharmacy phone': phone,
    'Your name': ownerName,
    Email: email,
    Password: password,
    'Counter PIN': pin,
    'Counter PIN again': pin,
    'Pharmacy name': pharmacyName,
  }
  for (const [label, text] of Object.entries(typed)) await page.getByLabel(label, { exact: true }).fill(text)
  await press(page, 'Tab', 'gr')
  for (const no of await page.getByRole('radio', { name: 'No' }).all()) await no.check()
  const signUp = page.getByRole('button', { name: 'Sign up and set up this PC' })
  amid('devices/register', cutOff, cloud.goAway)
  await signUp.click()
  await says(page, 'Corvessa can’t be reached.')
  cloud.comeBack()
  await signUp.click()
  await says(page, 'That email is signed up already.')
  amid('devices/register', answerLost, () => cutPower('first'))
  await signInAsOwner(page)
  await signInAtCounter(await startAfterPowerCut('first')) // what was begun is finished, for whoever stands there
  ;[soap] = await stockShelves(pageCore(pages.first), ['Soap'])
  const sales = [await sellOn('first')]

  await start('second')
  await askCode('second')
  amid('devices/pairing/pickup', answerLost, cloud.goAway, () => cutPower('second'))
  await approveCode('second', 'Back counter')
  await startAfterPowerCut('second')
  await askCode('second')
  await says(pages.second, 'Corvessa can’t be reached.')
  cloud.comeBack()
  await pages.second.getByRole('button', { name: 'Add this one with a code' }).click()
  await signInAtCounter(pages.second)
  await holds('second', sales)
  sales.push(await sellOn('second'))
  await holds('first', sales)
})

test('a PC’s disk is gone: the new one has every sale that had reached anybody, and the rest from files', async () => {
  const inCloud = await salesOn('first')
  const { log } = cloud.accounts.pharmacies[0]!
  const salesInCloud = () => [...log.chains.values()].flat().filter(({ type }) => type === 'sale').length
  await expect.poll(salesInCloud).toBe(inCloud.length)
  cloud.goAway()
  const onSecond = [...inCloud, await sellOn('first')]
  await holds('second', onSecond)
  await programs.second.stop()
  const inBackup = [...onSecond, await sellOn('first')]
  const backup = path.join(folder, 'stick.corvessa-backup')
  await writeFile(picked(), backup)
  await pages.first.getByRole('button', { name: /^Backup: Backed up / }).click()
  await pages.first.getByRole('button', { name: 'Export backup' }).click()
  await pages.first.getByText(`Backup saved and checked: ${inBackup.length} sales`).waitFor()
  const all = [...inBackup, await sellOn('first')]
  cutPower('first')
  await programs.first.ended
  const oldDrive = path.join(folder, 'old drive')
  await rename(dataOf('first'), oldDrive)
  cloud.comeBack()

  const replaceFirst = async () => {
    await signInAsOwner(pages.third)
    await pages.third.getByRole('radio', { name: /^Replace PC AA/ }).check()
    await press(pages.third, 'Enter')
  }
  await start('third')
  amid('devices/register', cutOff, () => cutPower('third'))
  await replaceFirst()
  await startAfterPowerCut('third')
  amid('devices/register', answerLost, cloud.goAway)
  await replaceFirst()
  await says(pages.third, 'Corvessa can’t be reached.')
  cloud.comeBack()
  await press(pages.third, 'Enter')
  await signInAtCounter(pages.third)
  await holds('third', inCloud)
  await start('second')
  await holds('third', onSecond)
  expect(await askWriter(pages.third, { kind: 'replacing' })).toMatchObject({ prefix: 'AA', state: 'draining' })
  await expect.poll(() => askWriter(pages.third, { kind: 'replaceNow' })).toBeNull()

  await openPcs('third')
  const spoilt = path.join(folder, 'spoilt.corvessa-backup')
  const bytes = await readFile(backup)
  bytes.writeUInt8(bytes.readUInt8(bytes.length >> 1) ^ 1, bytes.length >> 1)
  await writeFile(spoilt, bytes)
  await recover('Load a backup…', spoilt, 'That backup has changed since it was made')
  expect(await salesOn('third')).toEqual([...onSecond].sort())
  await recover('Load a backup…', backup, 'brought back from the backup.')
  await holds('third', inBackup)
  await recover('Read its drive…', path.join(oldDrive, 'pharmacy.db'), 'brought back from PC AA’s drive.')
  await holds('third', all)
  await sellOn('third')
  await expect.poll(salesInCloud).toBe(all.length + 1)
})

test('an owner names a PC from another one, and then retires it: it sends its last sales, and stops', async () => {
  const { second, third } = pages
  await third.getByRole('button', { name: 'Rename Back counter' }).click()
  await press(third, 'Control+A', 'Side till', 'Enter')
  await third.getByText('PC AB is now called Side till, on every PC.').waitFor()
  await second.getByRole('heading', { name: 'Who’s at the counter?' }).waitFor()
  await press(second, 'am', 'Enter', SIGNUP.pin, 'Enter')
  await second.getByRole('button', { name: 'Switch staff' }).waitFor()
  await openPcs('second')
  await second.getByText('Side till').waitFor()

  const sold = await sellOn('second')
  await third.getByRole('button', { name: 'Retire Side till…' }).click()
  await third.getByRole('radio', { name: /No longer used/ }).check()
  await third.getByLabel('Email').fill(SIGNUP.email)
  await third.getByLabel('Password').fill('not this one')
  await press(third, 'Enter')
  await says(third, 'That email and password don’t match.')
  await third.getByLabel('Password').fill(SIGNUP.password)
  await press(third, 'Enter')
  const done = third.getByRole('button', { name: 'Done' })
  const retired = third.getByText(/^No longer used, since/)
  await done.or(retired).first().waitFor()
  if (await done.isVisible()) await press(third, 'Enter')
  await retired.waitFor()
  await expect.poll(() => askWriter(second, { kind: 'ownRetirement' })).toMatchObject({ reason: 'unused' })
  expect(await salesOn('third')).toContain(sold)
})

test('an owner reports a PC stolen, and what it never sent is brought back from its drive', async () => {
  const { third } = pages
  const sales = await salesOn('third')
  await start('fourth')
  await askCode('fourth')
  await approveCode('fourth', 'Night window')
  await signInAtCounter(pages.fourth)
  sales.push(await sellOn('fourth'))
  await holds('third', sales)
  cloud.goAway()
  const unsent = [await sellOn('fourth'), await sellOn('fourth')]
  cutPower('fourth')
  await programs.fourth.ended
  cloud.comeBack()

  await third.getByRole('button', { name: 'Retire Night window…' }).click()
  await third.getByRole('radio', { name: /Stolen/ }).check()
  await third.getByLabel('Email').fill(SIGNUP.email)
  await third.getByLabel('Password').fill(SIGNUP.password)
  await press(third, 'Enter')
  await third.getByText('Night window is retired as stolen.').waitFor()
  await third
    .getByRole('listitem')
    .filter({ hasText: 'Reported stolen on' })
    .getByText('Sales may be missing')
    .waitFor()
  expect(await salesOn('third')).toEqual(sales.sort())

  await recover('Read its drive…', path.join(dataOf('fourth'), 'pharmacy.db'), 'brought back from PC AD’s drive.')
  await holds('third', [...sales, ...unsent])
})

test('the till of a PC that is gone is still open, and its cash is counted from the owner’s', async () => {
  const { third } = pages
  await press(third, 'Control+5')
  await third.getByRole('button', { name: /^Night window was retired; what it recorded after/ }).click()
  await third.getByRole('button', { name: 'Count its cash' }).click()
  await third.getByRole('button', { name: 'One total' }).click()
  await press(third, '104', 'Enter')
  const close = third.getByRole('button', { name: 'Close with GHS 104.00' })
  await close.waitFor()
  await untilRead(third) // sooner, a press belongs to the one that asked
  await close.click()
  await third.getByText('Closed here: GHS 104.00 counted, GHS 115.00 expected from what reached this PC.').waitFor()
  await third.getByRole('button', { name: 'Till short by GHS 11.00' }).waitFor()
})
