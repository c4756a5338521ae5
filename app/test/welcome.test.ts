import { openBrowser, openCounterPage } from '@corvessa/testing/counter-page'
import type { Browser } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { DeviceAnswer, DeviceCall, DeviceStatus, ReplaceOrAdd } from '../src/shared/device-setup.ts'
import { expectUsableInEveryWindow, press, scan } from './counter.ts'

let browser: Browser

beforeAll(async () => {
  browser = await openBrowser()
})
afterAll(() => browser?.close())

/** A PC that is in no pharmacy, whose main process gives these answers in their order. */
const openWelcome = async (answers: DeviceAnswer[], status: DeviceStatus = { kind: 'unregistered', codes: true }) => {
  const asked: DeviceCall[] = []
  const page = await openCounterPage(browser, {
    status,
    answer: () => null,
    setUp: call => {
      asked.push(call)
      return answers.shift() ?? new Promise(() => {})
    },
  })
  const heading = (name: string) => page.getByRole('heading', { name, exact: true }).waitFor()
  const says = (text: string) => page.getByRole('alert').filter({ hasText: text }).waitFor()
  return { page, asked, heading, says }
}

const failed = (code: Extract<DeviceAnswer, { ok: false }>['failure']['code']): DeviceAnswer => ({
  ok: false,
  failure: { code },
})

const asafo = {
  pharmacyId: 'ph-1',
  businessId: 'b-1',
  businessName: 'Asafo Ltd',
  name: 'Asafo Chemists',
  town: 'Kumasi',
  region: 'ashanti',
  area: null,
}

const replaceOrAdd: ReplaceOrAdd = {
  kind: 'replaceOrAdd',
  pcs: [
    { deviceId: 'pc-1', receiptPrefix: 'AB', name: 'Front till', lastSeenAt: 1_790_000_000_000 },
    { deviceId: 'pc-2', receiptPrefix: 'AC', name: null, lastSeenAt: 1_789_740_800_000 },
  ],
  suggested: 'pc-2',
  checkedAt: 1_790_000_000_000,
  businesses: [{ businessId: 'b-1', name: 'Asafo Ltd', pharmacyName: 'Asafo Chemists' }],
}

test('an owner signs up by keyboard alone, and the form goes as it was typed', async () => {
  const { page, asked, heading, says } = await openWelcome([failed('emailTaken')])
  const problems = page.locator('.field-problem')
  const focused = () => page.evaluate(() => (document.activeElement as HTMLInputElement).labels?.[0]?.textContent)

  await heading('Sign up your pharmacy')
  await press(page, 'Enter')
  await says('Some answers need a look.')
  expect(await problems.count()).toBe(11)
  await expectUsableInEveryWindow(page)
  await press(page, 'Asafo Ltd ', 'Tab', 'Asafo Chemists', 'Tab', 'aa', 'Tab', 'Kumasi', 'Tab', 'Tab', '024 123 4567')
  await press(page, 'Tab', 'Ama  Mensah', 'Tab', 'Ama@example.com', 'Tab', ' secret 90', 'Tab', '1234', 'Tab', '4072')
  await press(page, 'Enter')
  await says('Some answers need a look.')
  expect((await problems.allTextContents())[0]).toBe('That PIN is too easy to guess. Choose another.')
  expect(await problems.filter({ hasText: 'The two PINs' }).count()).toBe(0)
  await press(page, '4071', 'Tab')
  await press(page, 'Tab', 'Space', 'Tab', 'p001 234 5678', 'Tab', '29022023', 'Tab', 'ArrowRight', 'Enter')
  await says('Some answers need a look.')
  expect(await problems.allTextContents()).toEqual(['The two PINs don’t match.', 'Fill this in.'])
  await page.getByText('That date doesn’t exist.').waitFor()
  await expect.poll(focused).toBe('Counter PIN again')
  expect(asked).toEqual([])

  await press(page, '4071', 'Tab', 'Tab', 'Tab', '28022023', 'Enter')
  await says('That email is signed up already.')
  expect(await problems.allTextContents()).toEqual([expect.stringContaining('That email is signed up already.')])
  await expect.poll(focused).toBe('Email')
  expect(asked).toEqual([
    {
      kind: 'signUp',
      form: {
        businessName: 'Asafo Ltd ',
        pharmacyName: 'Asafo Chemists',
        town: 'Kumasi',
        region: 'ashanti',
        area: '',
        phone: '024 123 4567',
        ownerName: 'Ama  Mensah',
        email: 'Ama@example.com',
        password: ' secret 90',
        pin: '4071',
        country: 'GH',
        vat: { tin: 'p001 234 5678', registeredOn: '2023-02-28' },
        pharmacist: null,
      },
    },
  ])
  await scan(page, 'kofi@example.com') // a password manager is as quick
  await page.getByRole('button', { name: 'Setting up this PC…', disabled: true }).waitFor()
})

test('an owner of several pharmacies adds one more, and sets this PC up there', async () => {
  const added = { ...asafo, pharmacyId: 'ph-3', area: 'Adum' }
  const { page, asked, heading, says } = await openWelcome([
    failed('wrongPassword'),
    {
      ok: true,
      status: { kind: 'choosePharmacy' },
      pharmacies: [asafo, { ...asafo, pharmacyId: 'ph-2', town: 'Obuasi' }],
    },
    { ok: true, status: { kind: 'pharmacyAdded' }, added },
    failed('offline'),
    { ok: true, status: replaceOrAdd },
  ])
  await page.getByRole('button', { name: 'I’ve signed up before' }).click()
  await press(page, '  ', 'Enter')
  await says('Type your email and password.')
  await press(page, 'ama@example.com', 'Tab', 'a long password', 'Enter')
  await says('That email and password don’t match.')
  await expectUsableInEveryWindow(page)
  await press(page, 'another password', 'Enter')

  await heading('Which pharmacy is this PC in?')
  await expectUsableInEveryWindow(page)
  await press(page, 'ArrowUp')
  await page.getByRole('radio', { name: 'Another Pharmacy of Asafo Ltd', checked: true }).waitFor()
  await press(page, 'Enter')
  await heading('Add another Pharmacy to Asafo Ltd')
  await expectUsableInEveryWindow(page)
  await press(page, 'Kumasi', 'Tab', 'Adum', 'Tab', '+233 24 123 4567', 'Tab', 'ArrowLeft', 'Tab', 'ArrowLeft')
  await press(page, 'Enter')
  await says('Some answers need a look.')
  await press(page, 'a', 'Enter')

  await heading('Asafo Chemists, Kumasi, Adum')
  await expectUsableInEveryWindow(page)
  await press(page, 'Enter')
  await says('Corvessa can’t be reached.')
  await press(page, 'Enter')
  await expect
    .poll(() => asked.map(({ kind }) => kind))
    .toEqual(['signIn', 'signIn', 'addPharmacy', 'choosePharmacy', 'choosePharmacy'])
  expect(asked[4]).toEqual({ kind: 'choosePharmacy', pharmacyId: 'ph-3' })
  await heading('Is this PC replacing one?') // another PC was quicker
})

test('this PC takes the place of another, or stands beside them under a name', async () => {
  const { page, asked, heading, says } = await openWelcome(
    [failed('notReplaceable'), failed('offline'), failed('offline')],
    replaceOrAdd,
  )
  await heading('Is this PC replacing one?')
  await expectUsableInEveryWindow(page)
  await page.getByRole('radio', { name: /^Replace PC AC.*Not seen for 3 days Suggested$/, checked: true }).waitFor()
  await press(page, 'Enter')
  await says('That PC was retired or replaced meanwhile.')
  await press(page, 'ArrowDown', 'Tab', 'Back\tcounter', 'Enter')
  await press(page, 'Front till, the one beside the door to the store', 'Enter')
  await says('A PC’s name is up to 40 characters, on one line.')
  await expectUsableInEveryWindow(page)
  await press(page, 'Control+a', ' Back counter ', 'Enter')
  await says('Corvessa can’t be reached.')
  expect(asked).toEqual([
    { kind: 'replaceOrAdd', replaces: 'pc-2' },
    { kind: 'replaceOrAdd', replaces: null, name: 'Back counter' },
  ])
  await page.getByRole('button', { name: 'Back to sign in' }).click()
  await heading('Sign in to set up this PC')
  expect(await page.getByRole('button', { name: 'Add this one with a code' }).count()).toBe(0)
})

test('a code is asked about for as long as it is shown, and a new one when it has run out', async () => {
  const code = { code: 'K7MPX4RD', expiresAt: Date.now() + 14_000 } // the page may be slow to open
  const later = { code: 'ABCDEFGH', expiresAt: Date.now() + 600_000 }
  const answers = Array.from({ length: 4 }, () => failed('offline'))
  const { page, asked, heading, says } = await openWelcome(answers, { kind: 'pairing', code })
  await page.getByText('K7MP-X4RD').waitFor()
  await page.getByText(/^Runs out in 0:[01]\d$/).waitFor()
  await expectUsableInEveryWindow(page)
  await says('It keeps checking; the code works until it runs out.')
  await heading('This code has run out')
  const checks = asked.length
  await expectUsableInEveryWindow(page)
  answers.splice(0, answers.length, failed('offline'), { ok: true, status: { kind: 'pairing', code: later } })
  await press(page, 'Enter')
  await says('Corvessa can’t be reached. Check this PC’s internet connection')
  await press(page, 'Enter')
  await page.getByText('ABCD-EFGH').waitFor()
  const askCode = { kind: 'askCode' }
  expect(asked.slice(0, checks + 2)).toEqual([...Array(checks).fill({ kind: 'checkCode' }), askCode, askCode])
})
