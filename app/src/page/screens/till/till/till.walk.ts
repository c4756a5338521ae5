import { openTill, sell, stockShelves } from '@corvessa/testing'
import type { Walk } from '@corvessa/testing/walk'
import type { Page } from 'playwright-core'
import { pageCore, setUpOwner } from '../../../../../test/page-core.ts'

export const walk: Walk = {
  args: [],
  inNewPharmacy: true,
  go: async (page, picture) => {
    const pc = pageCore(page)
    await setUpOwner(page)
    await page.keyboard.press('Control+2')
    await page.getByRole('heading', { name: 'The till is closed' }).waitFor()
    await picture('till-closed')

    const goods = await stockShelves(pc, [
      'Paracetamol 500mg',
      'Artemether + Lumefantrine 20/120mg',
      'Vitamin C effervescent 1000mg',
      'Oral rehydration salts 20.5g',
    ])
    await openTill(pc)
    await addManagers(pc, ['Efua Owusu-Ansah', 'Kwame Nkrumah Acheampong'])
    await page.keyboard.press('Control+1')
    await page.keyboard.press('Control+2')
    await page.getByText('No Sales in this till yet.').waitFor()
    await picture('till-no-sales')

    for (let sale = 0; sale < 40; sale++) {
      const lines = goods
        .slice(sale % 3, (sale % 3) + 1 + (sale % 2))
        .map(item => ({ ...item, quantity: 1 + (sale % 4) }))
      await sell(pc, lines, sale % 5 === 3 ? { payments: [{ method: 'momo' }] } : {})
    }
    const name = 'Abokobi Presbyterian Women’s Fellowship Clinic'
    const { creditAccountId } = await pc.core.execute({ type: 'addCreditAccount', name })
    await sell(pc, [{ ...goods[0], quantity: 20 }], {
      payments: [
        { method: 'cash', amount: 3000 },
        { method: 'credit', amount: 7000, creditAccountId },
      ],
    })
    await pc.core.execute({
      type: 'recordRepayment',
      creditAccountId,
      amount: 2500,
      method: 'momo',
      reference: 'MP-7349',
    })
    await page.keyboard.press('Control+1')
    await page.keyboard.press('Control+2')
    await page.getByText('30 of 41').waitFor()
    await picture('till-sales')

    await page.getByRole('button', { name: 'Void this Sale' }).click()
    await page.getByRole('heading', { name: 'Why?' }).waitFor()
    await picture('approval-reason')
    await type(page, '5', 'Enter')
    await picture('approval-note-needed')
    await type(page, 'Rang it up twice', 'Enter')
    await page.getByRole('heading', { name: 'Who approves?' }).waitFor()
    await picture('approval-approver')
    await type(page, 'k', 'Enter')
    for (let tries = 4; tries >= 0; tries--) {
      await type(page, '9999', 'Enter')
      await page.getByText(tries > 0 ? `${tries} tr` : 'is locked out').waitFor()
    }
    await picture('approval-locked-out')
    await page.keyboard.press('Escape')
    await page.getByText('Locked until').waitFor()
    await picture('approval-approver-locked')
    await page.keyboard.press('Enter')
    await type(page, '9999', 'Enter')
    await page.getByText('4 tries left').waitFor()
    await picture('approval-wrong-pin')
    await type(page, '4071', 'Enter')
    await page.getByText('is Voided.').waitFor()
    await picture('till-voided')

    await page.getByRole('searchbox').fill('adjoa')
    await page.getByText('Nothing matches.').waitFor()
    await picture('till-no-matches')
    await page.getByRole('button', { name: 'Cash payouts' }).click()
    await page.getByText('No cash has been paid out').waitFor()
    await picture('till-no-payouts')
    await page.evaluate(async () => {
      const setup = { printer: { kind: 'network', host: '127.0.0.1', port: 9 }, paper: '80mm', drawerPin: 2 } as const
      await corvessaWriter.call({ kind: 'hardware', request: { type: 'setHardware', setup } })
    })
    await page.getByRole('button', { name: 'Cash payout', exact: true }).click()
    await page.keyboard.type('45.50')
    await picture('payout-amount')
    await page.keyboard.press('Enter')
    await page.getByRole('heading', { name: 'Why?' }).waitFor()
    await type(page, '2', 'Enter')
    await type(page, '4071', 'Enter')
    await page.getByText('Paid out GHS 45.50.').waitFor()
    await page.getByText('The drawer didn’t open').waitFor()
    await picture('till-payout')
    await page.getByRole('button', { name: 'Repayments' }).click()
    await page.getByText('Taken by Ama Mensah').waitFor()
    await picture('till-repayments')
  },
}

/** Adds managers who have chosen their own PINs, so that they can approve. */
const addManagers = async ({ core }: ReturnType<typeof pageCore>, names: string[]) => {
  const owner = await core.query({ type: 'session' })
  for (const name of names) {
    const { staffMemberId } = await core.execute({
      type: 'addStaffMember',
      name,
      roleIds: ['manager'],
      oneTimePin: '5839',
    })
    await core.execute({ type: 'signIn', staffMemberId, pin: '5839' })
    await core.execute({ type: 'changePin', newPin: '6204' })
    await core.execute({ type: 'signIn', staffMemberId: owner?.staffMemberId ?? '', pin: '4071' })
  }
}

const type = async (page: Page, text: string, key: string) => {
  await page.keyboard.type(text, { delay: 50 })
  await page.keyboard.press(key)
}
