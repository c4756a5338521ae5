import { openTill } from '@corvessa/testing'
import type { Walk } from '@corvessa/testing/walk'
import { press } from '../../../../test/counter.ts'
import { pageCore, setUpOwner } from '../../../../test/page-core.ts'

export const walk: Walk = {
  args: [],
  inNewPharmacy: true,
  go: async (page, picture) => {
    const pc = pageCore(page)
    const openDuty = async () => {
      await page.getByRole('button', { name: /^Pharmacist on Duty/ }).focus()
      await press(page, 'Enter')
    }
    await setUpOwner(page)
    await openDuty()
    await page.getByText('Open the till first').waitFor()
    await picture('duty-till-closed')
    await press(page, 'Escape')
    await openTill(pc)
    const owner = await pc.core.query({ type: 'session' })
    const day = (days: number) => new Date(Date.now() + days * 86_400_000).toISOString().slice(0, 10)
    await pc.core.execute({
      type: 'setPharmacistRegistration',
      staffMemberId: owner?.staffMemberId ?? '',
      number: 'PC-10342',
      expiry: day(20),
    })
    for (const [name, number, days] of [
      ['Efua Owusu-Ansah', 'PC-20118', 400],
      ['Kwame Nkrumah Acheampong', 'PC-09881', -3],
    ] as const) {
      const { staffMemberId } = await pc.core.execute({
        type: 'addStaffMember',
        name,
        roleIds: ['manager'],
        oneTimePin: '5839',
      })
      await pc.core.execute({ type: 'setPharmacistRegistration', staffMemberId, number, expiry: day(days) })
    }
    await page.reload()
    await page.getByRole('textbox', { name: 'Find a product' }).waitFor()
    await openDuty()
    await page.getByText('Registration expires in').waitFor()
    await picture('duty-pick')
    await press(page, 'Enter', '9999', 'Enter')
    await page.getByText('4 tries left').waitFor()
    await picture('duty-wrong-pin')
    await press(page, '4071', 'Enter')
    await page.getByRole('button', { name: /On duty since/ }).waitFor()
    await openDuty()
    await page.getByText('Mark Ama Mensah off duty').waitFor()
    await picture('duty-actions')
    await press(page, '3')
    await page.getByRole('button', { name: /No pharmacist on duty/ }).waitFor()
    await pc.core.execute({ type: 'goOnDuty', staffMemberId: owner?.staffMemberId ?? '', pin: '4071' })
    await page.getByRole('button', { name: 'Dispensing' }).click()
    await page.getByRole('button', { name: 'Duty Periods' }).click()
    await page.getByText('Marked off, Ama Mensah').waitFor()
    await picture('duty-periods')
    await press(page, 'nobody')
    await page.getByText('Nothing matches').waitFor()
    await picture('duty-periods-none')
  },
}
