import { openTill, sell, stockShelves } from '@corvessa/testing'
import type { Walk } from '@corvessa/testing/walk'
import { press } from '../../../../../test/counter.ts'
import { pageCore, setUpOwner } from '../../../../../test/page-core.ts'

const NAMES = [
  'Abokobi Presbyterian Women’s Fellowship Clinic',
  'Adjoa Sarpong',
  'Asante family',
  'Bright Future Basic School',
  'Efua Owusu-Ansah',
  'Kwame Nkrumah Acheampong',
  'Osu Fishermen’s Cooperative Credit Union',
]

export const walk: Walk = {
  args: [],
  inNewPharmacy: true,
  go: async (page, picture) => {
    const pc = pageCore(page)
    await setUpOwner(page)
    await page.keyboard.press('Control+3')
    await page.getByText('No Credit Accounts yet.').waitFor()
    await picture('credit-none')

    const [goods] = await stockShelves(pc, ['Paracetamol 500mg'])
    await openTill(pc)
    for (const [place, name] of NAMES.entries()) {
      const creditLimit = place % 3 === 0 ? 30_050 : null
      const { creditAccountId } = await pc.core.execute({
        type: 'addCreditAccount',
        name,
        creditLimit,
        phone: '024 555 0100',
      })
      if (place % 3 === 2) continue
      for (let sale = 0; sale < 1 + place; sale++) {
        await sell(pc, [{ ...goods, quantity: 2 + sale }], { payments: [{ method: 'credit', creditAccountId }] })
      }
      await pc.core.execute({ type: 'recordRepayment', creditAccountId, amount: 500, method: 'momo' })
    }
    const owner = await pc.core.query({ type: 'session' })
    const { rows } = await pc.core.query({ type: 'creditAccounts', text: 'abokobi' })
    const action = { kind: 'overCreditLimit', creditAccountId: rows[0]?.creditAccountId ?? '', amount: 30_000 } as const
    const approval = await pc.core.execute({
      type: 'approveProtectedAction',
      action,
      approverId: owner?.staffMemberId ?? '',
      pin: '4071',
      reason: 'repaymentPromised',
      note: 'The sister pays on Friday',
    })
    if (approval.outcome !== 'approved') throw new Error(approval.outcome)
    const { creditAccountId, amount } = action
    const credit = { method: 'credit', creditAccountId, amount, overLimitApprovalId: approval.approvalId } as const
    await sell(pc, [{ ...goods, quantity: 60 }], { payments: [credit] })

    await press(page, 'Control+1', 'Control+3')
    await page.getByText('7 of 7').waitFor()
    await page.getByText('Over the limit, approved by').waitFor()
    await picture('credit-over-limit')

    await page.getByRole('button', { name: 'Change details' }).click()
    await picture('credit-form')
    await press(page, 'Control+A', 'Backspace', 'Enter')
    await page.getByText('Give the account a name.').waitFor()
    await picture('credit-form-refused')
    await press(page, 'Escape')

    await page.getByRole('button', { name: 'Take a Repayment' }).click()
    await picture('credit-repayment')
    await page.getByRole('button', { name: 'MoMo' }).click()
    await press(page, '999', 'Enter')
    await page.getByText('That’s more than').waitFor()
    await picture('credit-repayment-refused')
    await press(page, '99', 'Enter')
    await page.getByText('by MoMo. They now owe').waitFor()
    await picture('credit-repaid')

    await page.getByRole('button', { name: 'Adjust balance' }).click()
    await press(page, '20')
    await picture('credit-adjust')
    await press(page, 'Enter')
    await page.getByRole('heading', { name: 'Why?' }).waitFor()
    await picture('credit-adjust-approval')
    await press(page, 'Escape')
    await page.getByRole('searchbox').first().fill('asante')
    await page.getByText('1 of 1').waitFor()
    await press(page, 'ArrowDown')
    await page.getByText('Nothing on this account yet.').waitFor()
    await picture('credit-no-history')
    await page.getByRole('searchbox').first().fill('asante zz')
    await page.getByText('Nothing matches.').waitFor()
    await picture('credit-no-matches')
  },
}
