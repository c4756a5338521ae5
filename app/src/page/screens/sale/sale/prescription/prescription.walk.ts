import type { Walk } from '@corvessa/testing/walk'
import type { Page } from 'playwright-core'
import { pageCore } from '../../../../../../test/page-core.ts'

const type = async (page: Page, ...keys: string[]) => {
  for (const key of keys) {
    if (/^(Enter|Escape|Backspace|Tab|Arrow\w+|F\d|\w+\+.+)$/.test(key)) await page.keyboard.press(key)
    else await page.keyboard.type(key, { delay: 60 })
  }
}

export const walk: Walk = {
  args: ['--seed-demo'],
  go: async (page, picture) => {
    const { core } = pageCore(page)
    await page.getByRole('button', { name: 'Ama Mensah' }).waitFor()
    await type(page, 'ama', 'Enter', '4071', 'Enter')
    await page.getByText('This is the first Till Session').waitFor()
    for (const [name, phone] of [
      ['Comfort Agyeiwaa Donkor', '024 555 0134'],
      ['Comfort Asante', '020 555 0177'],
      ['Comfort Mensah-Bonsu', null],
    ] as const) {
      await core.execute({ type: 'addPatient', name, phone })
    }
    await type(page, '0', 'Enter')
    await page.getByRole('textbox', { name: 'Find a product' }).waitFor()
    await type(page, '2 amox', 'Enter', 'F1')
    await page.getByRole('heading', { name: 'Who is this medicine for?' }).waitFor()
    await picture('rx-empty')
    await type(page, 'Enter')
    await picture('rx-patient-needed')
    await type(page, 'comfort')
    await page.getByText('024 555 0134').waitFor()
    await picture('rx-patients')
    await type(page, ' Boakye, 0245550190')
    await page.getByText('Add comfort Boakye').waitFor()
    await picture('rx-new-patient')
    await type(page, 'Enter', 'Dr Owusu, Asafo Clinic', 'Enter')
    await picture('rx-reference')
    await type(page, 'Enter')
    await picture('rx-payment')
    await type(page, 'Enter')
    await page.getByText('Dispensed for').waitFor()
    await picture('rx-done')

    await core.execute({ type: 'setPharmacySettings', requirePharmacistForClassA: true })
    await page.reload()
    await page.getByRole('textbox', { name: 'Find a product' }).waitFor()
    await type(page, 'amox', 'Enter', 'F2', 'comfort', 'Enter')
    await page.getByRole('button', { name: 'Dr Owusu' }).waitFor()
    await picture('rx-prescribers')
    await type(page, 'ArrowDown', 'Enter', 'Enter')
    await page.getByText('PIN for Ama Mensah').waitFor()
    await type(page, '4072', 'Enter')
    await page.getByText('4 tries left').waitFor()
    await picture('rx-wrong-pin')
    await type(page, '4071', 'Enter')
    await page.getByText('Payment received').waitFor()
    await picture('rx-momo')
  },
}
