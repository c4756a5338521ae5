import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { openTill, sell, stockShelves } from '@corvessa/testing'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Counter, expectUsableInEveryWindow, holdDown, press, scan, startCounter, untilRead } from './counter.ts'
import { pageCore, setUpOwner } from './page-core.ts'

let userData: string
let counter: Counter

beforeAll(async () => {
  userData = await mkdtemp(path.join(tmpdir(), 'counter-'))
  counter = await startCounter(userData)
  await setUpOwner(counter.page)
})
afterAll(async () => {
  await counter?.program.stop()
  await rm(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
})

const accountNamed = async (name: string) => {
  const { rows } = await pageCore(counter.page).core.query({ type: 'creditAccounts', text: name })
  return rows.find(account => account.name === name)
}

const heading = (name: string) => counter.page.getByRole('heading', { name, exact: true }).waitFor()
const refused = (text: string) => counter.page.getByRole('alert').filter({ hasText: text }).waitFor()
const focus = (button: string) => counter.page.getByRole('button', { name: button }).focus()

test('a customer is added, and gets a higher limit', async () => {
  const { page } = counter
  await press(page, 'Control+3')
  await page.getByText('No Credit Accounts yet.').waitFor()
  await expectUsableInEveryWindow(page)

  await focus('Add Credit Account')
  await press(page, 'Enter')
  await press(page, 'Enter')
  await refused('Give the account a name.')
  await press(page, 'Asante family', 'Tab', 'Tab', 'Tab', '300.505', 'Enter')
  await refused('Type the limit, like 300, or leave it blank.')
  await expectUsableInEveryWindow(page)
  await press(page, '300.5', 'Enter')
  await heading('Asante family')
  await page.getByText('Saved.').waitFor()
  await page.getByText('Nothing on this account yet.').waitFor()
  expect(await page.getByRole('button', { name: 'Take a Repayment' }).isDisabled()).toBe(true)
  await expectUsableInEveryWindow(page)

  await focus('Add Credit Account')
  await press(page, 'Enter', 'ASANTE family', 'Enter')
  await refused('There is already a Credit Account with that name.')
  await press(page, 'Escape')

  await focus('Change details')
  await press(page, 'Enter', 'Tab', 'Tab', 'Tab', '500', 'Enter')
  await page.getByRole('button', { name: /Asante family.*Limit GHS 500.00/ }).waitFor()
  expect(await accountNamed('Asante family')).toMatchObject({ creditLimit: 50_000, phone: null, tin: null })
})

test('a repayment is what somebody paid: some of what is owed, and then the rest', async () => {
  const { page } = counter
  const pc = pageCore(page)
  const [soap] = await stockShelves(pc, ['Soap'])
  const { creditAccountId } = (await accountNamed('Asante family')) ?? { creditAccountId: '' }
  await pc.core.execute({ type: 'addCreditAccount', name: 'Abena Osei' })
  await openTill(pc)
  await sell(pc, [{ ...soap, quantity: 24 }], { payments: [{ method: 'credit', creditAccountId }] })
  await press(page, 'Control+1', 'Control+3')
  await heading('Abena Osei')
  await press(page, 'ArrowDown', 'ArrowDown')
  await heading('Asante family')
  await page.getByText(/Credit Sale .*000001/).waitFor()
  await expectUsableInEveryWindow(page)

  // Notes if one customer's history is shown under another's name, be it for a moment.
  await page.evaluate(() => {
    const look = () => {
      const shown = document.querySelector('aside')?.textContent ?? ''
      if (shown.includes('Abena Osei') && shown.includes('Credit Sale')) document.title = 'Another’s history'
    }
    new MutationObserver(look).observe(document.body, { subtree: true, childList: true, characterData: true })
  })
  await press(page, 'ArrowUp')
  await heading('Abena Osei')
  await page.getByText('Nothing on this account yet.').waitFor()
  expect(await page.title()).not.toBe('Another’s history')
  await press(page, 'ArrowDown')
  await heading('Asante family')

  await focus('Take a Repayment')
  await holdDown(page, 'Enter', 20)
  await heading('Repayment from Asante family')
  await scan(page, '4006381333931')
  await refused('Type the amount paid, like 50.')
  await page.keyboard.press('Enter') // for the scan, and not for all that is owed
  await press(page, '120.01', 'Enter')
  await refused('That’s more than Asante family owes (GHS 120.00).')
  await expectUsableInEveryWindow(page)
  expect(await accountNamed('Asante family')).toMatchObject({ balance: 12_000 })

  // Enter pressed again and again pays once.
  await press(page, ...Array(6).fill('Backspace'), '50', 'Enter', 'Enter', 'Enter', 'Enter')
  await page.getByText('Asante family paid GHS 50.00 in cash: put it in the drawer. They now owe GHS 70.00.').waitFor()
  await press(page, 'Enter', 'Enter')
  await page.getByText('Repayment in cash').waitFor()
  await expectUsableInEveryWindow(page)

  // Another PC takes all that is owed first.
  await page.getByRole('button', { name: 'Owing', exact: true }).click()
  await page.getByText('1 of 1').first().waitFor()
  await focus('Take a Repayment')
  await press(page, 'Enter')
  await page.getByRole('button', { name: 'Take GHS 70.00' }).waitFor()
  await pc.core.execute({ type: 'recordRepayment', creditAccountId, amount: 2000, method: 'momo' })
  await press(page, '80', 'Enter')
  await refused('That’s more than Asante family owes (GHS 50.00).')
  await page.getByText('Asante family owes GHS 50.00.').waitFor()
  await press(page, 'Backspace', 'Backspace')
  await page.getByRole('button', { name: 'Take GHS 50.00' }).waitFor()
  await pc.core.execute({ type: 'recordRepayment', creditAccountId, amount: 5000, method: 'momo' })
  await untilRead(page) // sooner, an Enter belongs to the press that opened it
  await press(page, 'Enter')
  await refused('That’s more than the account owes.')
  await press(page, 'Escape')
  await page.getByText('Nothing matches.').waitFor()
  await heading('Asante family')
  await page.locator('.credit-owes').filter({ hasText: 'GHS 0.00' }).waitFor()
  await sell(pc, [{ ...soap, quantity: 12 }], { payments: [{ method: 'credit', creditAccountId }] })
  await page.getByRole('button', { name: 'All', exact: true }).click()
  await page.getByRole('button', { name: /Asante family.*GHS 60.00/ }).waitFor()

  // Some of it was paid on another PC: the form says what is owed now.
  await pc.core.execute({ type: 'recordRepayment', creditAccountId, amount: 1000, method: 'momo' })
  await focus('Take a Repayment')
  await press(page, 'Enter')
  await page.getByText('Asante family owes GHS 50.00.').waitFor()
  await page.getByRole('button', { name: 'Take GHS 50.00' }).waitFor()
  await page.getByRole('button', { name: 'MoMo' }).focus()
  await press(page, 'Enter', 'Tab')
  await scan(page, '4006381333931')
  await refused('That was a barcode, not a MoMo Reference.')
  await press(page, 'MP-7349', 'Enter')
  await page.getByText('Asante family paid GHS 50.00 by MoMo. They now owe GHS 0.00.').waitFor()
  const { rows } = await pc.core.query({ type: 'tillRepayments' })
  expect(rows.map(({ amount, reference }) => [amount, reference])).toEqual([
    [5000, 'MP-7349'],
    [1000, null],
    [5000, null],
    [2000, null],
    [5000, null],
  ])
})

test('a balance is put right once a manager has approved it', async () => {
  const { page } = counter
  await focus('Adjust balance')
  await press(page, 'Enter', '20', 'Enter')
  await refused('Asante family owes only GHS 0.00.')
  await page.getByRole('button', { name: 'Owes more' }).focus()
  await press(page, 'Enter')
  await press(page, 'Enter')
  await heading('Why?')
  await page.getByText('+GHS 20.00').waitFor()
  await expectUsableInEveryWindow(page)
  await press(page, '2', 'Enter', 'Enter', '4071', 'Enter')
  await page.getByText('Asante family’s balance is adjusted. They now owe GHS 20.00.').waitFor()
  await page.getByText('Balance adjusted, Records lost (Data Loss)').waitFor()

  await page.getByLabel('Show in the history').selectOption('Adjustments')
  await page.getByText('1 of 1').waitFor()
  await press(page, 'Control+1', 'Control+3', 'abena')
  await page.getByRole('button', { name: /Abena Osei/ }).waitFor()
  await heading('Abena Osei')
})

test('who sets no limits changes the rest of an account that has one', async () => {
  const { page } = counter
  const { core } = pageCore(page)
  const person = { name: 'Esi Owusu', roleIds: ['counterStaff'], oneTimePin: '5839' }
  const { staffMemberId } = await core.execute({ type: 'addStaffMember', ...person })
  await core.execute({ type: 'signIn', staffMemberId, pin: '5839' })
  await core.execute({ type: 'changePin', newPin: '6204' })
  await page.reload()
  await page.getByRole('button', { name: 'Switch staff' }).waitFor()
  await press(page, 'Control+3', 'asante')
  await heading('Asante family')
  await focus('Change details')
  await press(page, 'Enter', 'Tab', '024 555 0100')
  await page.getByText('Only a manager sets a credit limit.').waitFor()
  await expectUsableInEveryWindow(page)
  await press(page, 'Enter')
  await page.getByText('Saved.').waitFor()
  expect(await accountNamed('Asante family')).toMatchObject({ phone: '024 555 0100', creditLimit: 50_000 })
})
