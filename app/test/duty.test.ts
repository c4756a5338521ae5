import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { openTill } from '@corvessa/testing'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Counter, expectUsableInEveryWindow, press, scan, startCounter } from './counter.ts'
import { pageCore, setUpOwner } from './page-core.ts'

let userData: string
let counter: Counter

beforeAll(async () => {
  userData = await mkdtemp(path.join(tmpdir(), 'counter-'))
  counter = await startCounter(userData)
  const { page } = counter
  const pc = pageCore(page)
  const { core } = pc
  await setUpOwner(page)
  const owner = (await core.query({ type: 'session' }))?.staffMemberId ?? ''
  const person = { name: 'Kofi Addo', roleIds: ['counterStaff'], oneTimePin: '5839' }
  const { staffMemberId: kofi } = await core.execute({ type: 'addStaffMember', ...person })
  await core.execute({ type: 'signIn', staffMemberId: kofi, pin: '5839' })
  await core.execute({ type: 'changePin', newPin: '6204' })
  await core.execute({ type: 'signIn', staffMemberId: owner, pin: '4071' })
  await core.execute({ type: 'setPharmacistRegistration', staffMemberId: owner, number: 'PC-1' })
  await core.execute({ type: 'setPharmacistRegistration', staffMemberId: kofi, number: 'PC-2' })
  await openTill(pc)
  await page.reload()
  await page.getByRole('textbox', { name: 'Find a product' }).waitFor()
})
afterAll(async () => {
  await counter?.program.stop()
  await rm(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
})

test('a pharmacist goes on duty, says that they are still there, hands over, and is marked off', async () => {
  const { page } = counter
  const heading = (name: string) => page.getByRole('heading', { name }).waitFor()
  const openDuty = async (stands: string) => {
    await page.getByRole('dialog').waitFor({ state: 'hidden' })
    await page.getByRole('button', { name: `Pharmacist on Duty: ${stands}` }).focus()
    await press(page, 'Enter')
  }

  await openDuty('No pharmacist on duty')
  // The PIN can be typed before the list is there: already the first digit counts.
  await press(page, '4072', 'Enter', '4071', 'Enter')
  await openDuty('Ama Mensah')
  await heading('Pharmacist on Duty')
  await expectUsableInEveryWindow(page)
  await scan(page, '3603101500000')
  await press(page, '1')
  await heading('Ama Mensah, type your PIN to stay on duty')
  await press(page, '4071', 'Enter')
  await openDuty('Ama Mensah')
  await page.getByText('Last said still on duty').waitFor()
  await press(page, '2')
  await heading('Who is taking over?')
  await expectUsableInEveryWindow(page)
  // A name that isn't on the list picks nobody else.
  await press(page, 'xavier', 'Enter', '6204', 'Enter')
  await heading('Who is taking over?')
  await press(page, 'k', 'Enter', '6204', 'Enter')
  await openDuty('Kofi Addo')
  await press(page, '3')
  await page.getByRole('button', { name: 'Pharmacist on Duty: No pharmacist on duty' }).waitFor()

  await page.getByRole('button', { name: 'Dispensing' }).click()
  await page.getByRole('button', { name: 'Duty Periods' }).click()
  await page.getByText('Marked off, Ama Mensah').waitFor()
  await page.getByText('Handed over, Ama Mensah').waitFor()
  await expectUsableInEveryWindow(page)
  await press(page, 'pc-2')
  await page.getByText('1–1 of 1').waitFor()
})

test('a duty that was ended elsewhere can’t be confirmed, and leaves nothing to go back to', async () => {
  const { page } = counter
  const { core } = pageCore(page)
  const owner = (await core.query({ type: 'session' }))?.staffMemberId ?? ''
  await core.execute({ type: 'goOnDuty', staffMemberId: owner, pin: '4071' })
  await press(page, 'Control+1')
  await page.getByRole('button', { name: 'Pharmacist on Duty: Ama Mensah' }).focus()
  await press(page, 'Enter')
  await page.getByRole('heading', { name: 'Pharmacist on Duty' }).waitFor()
  await press(page, '1')
  await page.getByRole('heading', { name: 'Ama Mensah, type your PIN to stay on duty' }).waitFor()
  await core.execute({ type: 'goOffDuty' })
  await press(page, '4071', 'Enter')
  await page.getByRole('alert').filter({ hasText: 'Nobody is on duty.' }).waitFor()
  await page.getByRole('heading', { name: 'Go on duty' }).waitFor()
  await press(page, 'Escape')
  await page.getByRole('dialog').waitFor({ state: 'hidden' })
})

test('who took over on another PC stays on duty, until this PC has named them', async () => {
  const { page } = counter
  const { core } = pageCore(page)
  const { rows } = await core.query({ type: 'staffMembers' })
  const goOnDuty = (who: string, pin: string) =>
    core.execute({ type: 'goOnDuty', staffMemberId: rows.find(({ name }) => name === who)?.staffMemberId ?? '', pin })
  await goOnDuty('Ama Mensah', '4071')
  await press(page, 'Control+2', 'Control+1')
  await page.getByRole('button', { name: 'Pharmacist on Duty: Ama Mensah' }).focus()
  await goOnDuty('Kofi Addo', '6204')
  await press(page, 'Enter')
  await page.getByRole('button', { name: 'Mark Kofi Addo off duty' }).waitFor()
  await press(page, '3', '3')
  await page.getByRole('alert').filter({ hasText: 'Somebody else is on duty by now.' }).waitFor()
  // Once the name has been read, the number in a product's name ends no duty either.
  await page.waitForTimeout(1100)
  await press(page, 'vit 3')
  await page.waitForTimeout(1100) // sooner, a digit belongs to what was typed before it
  expect(await core.query({ type: 'pharmacistOnDuty' })).toMatchObject({ name: 'Kofi Addo' })
  await press(page, '3')
  await page.getByRole('button', { name: 'Pharmacist on Duty: No pharmacist on duty' }).waitFor()
})
