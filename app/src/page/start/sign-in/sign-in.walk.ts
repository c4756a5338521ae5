import type { Walk } from '@corvessa/testing/walk'
import type { Page } from 'playwright-core'
import '../../kit/clients/bridges.ts'

const people = [
  { name: 'Efua Owusu-Ansah', roleIds: ['manager'] },
  { name: 'Esi Boateng', roleIds: ['counterStaff'] },
  { name: 'Kofi Addo', roleIds: ['counterStaff'] },
  { name: 'Kwame Nkrumah Acheampong', roleIds: ['counterStaff', 'manager'] },
  { name: 'Nanaakuawilhelminaserwaabonsuopokuagyemangprempeh', roleIds: ['counterStaff', 'manager'] },
  { name: 'Yaa Asantewaa', roleIds: ['counterStaff'] },
]

const addPeople = (page: Page) =>
  page.evaluate(async added => {
    for (const person of added) {
      const command = { type: 'addStaffMember', oneTimePin: '5839', ...person }
      await corvessaWriter.call({ kind: 'execute', command })
    }
  }, people)

/** Types as fast as a person. Faster keys would be taken for a scan. */
const type = async (page: Page, text: string, key: string) => {
  await page.keyboard.type(text, { delay: 50 })
  await page.keyboard.press(key)
}

/** From the first Owner through everybody's ways of signing in. */
export const walk: Walk = {
  args: [],
  inNewPharmacy: true,
  go: async (page, picture) => {
    const heading = (name: string) => page.getByRole('heading', { name }).waitFor()

    await heading('Set up the first Owner')
    await picture('first-owner')
    await type(page, 'Ama Mensah', 'Tab')
    await type(page, '1234', 'Tab')
    await type(page, '1234', 'Enter')
    await page.getByText('That PIN is too easy to guess.').waitFor()
    await picture('first-owner-refused')
    await page.getByLabel('Choose your PIN').fill('4071')
    await page.getByLabel('Type the PIN again').fill('4071')
    await page.keyboard.press('Enter')

    await heading('Open the till')
    await picture('shell')
    await page.keyboard.press('Control+4')
    await page.keyboard.down('Control')
    await picture('shell-stock')
    await page.keyboard.up('Control')

    await addPeople(page)
    await page.getByRole('button', { name: 'Switch staff' }).click()
    await page.getByRole('button', { name: 'Yaa Asantewaa' }).waitFor()
    await picture('sign-in')
    await type(page, 'kof', 'Enter')
    await type(page, '9999', 'Enter')
    await page.getByText('4 tries left').waitFor()
    await page.keyboard.type('583')
    await picture('sign-in-pin')
    for (let tries = 4; tries > 0; tries--) {
      await page.getByLabel('PIN for Kofi Addo').fill('9999')
      await page.keyboard.press('Enter')
      await page.getByText(tries > 1 ? `${tries - 1} tr` : 'Locked for now').waitFor()
    }
    await picture('sign-in-locked')
    await page.keyboard.press('Escape')
    await type(page, 'esi', 'Enter')
    await type(page, '5839', 'Enter')
    await heading('Choose your own PIN')
    await picture('sign-in-new-pin')
    await type(page, '1212', 'Enter')
    await picture('sign-in-new-pin-refused')
    await page.keyboard.press('Escape')
    await type(page, 'nan', 'Enter')
    await type(page, '9999', 'Enter')
    await page.getByText('4 tries left').waitFor()
    await picture('sign-in-long-name')
    await type(page, '5839', 'Enter')
    await heading('Choose your own PIN')
    await picture('sign-in-long-name-new-pin')
  },
}
