import { openReceiptPrinter } from '@corvessa/testing/paper'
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
    await page.getByRole('button', { name: 'Ama Mensah' }).waitFor()
    await type(page, 'ama', 'Enter', '4071', 'Enter')
    await page.getByText('This is the first Till Session').waitFor()
    await picture('till-to-open')
    await type(page, 'Enter')
    await picture('till-float-needed')
    await type(page, '200', 'Enter')

    await page.getByRole('textbox', { name: 'Find a product' }).waitFor()
    await type(page, '5 parac 5', 'Enter', 'vitamin', 'Enter', 'oral', 'Enter', 'F1')
    await picture('pay-cash')
    await type(page, '1', 'Enter')
    await picture('pay-short')
    await type(page, 'Backspace', '200')
    await picture('pay-change')
    await type(page, 'Backspace', 'Backspace', 'Backspace', 'F5')
    await picture('pay-split')
    await type(page, '20')
    await picture('pay-part')
    await type(page, 'Enter')
    await picture('pay-rest-by-momo')
    await type(page, '10', 'Enter', '7349215508', 'Enter', 'F3')
    await page.getByText('Adom Transport Ltd').first().waitFor()
    await picture('pay-rest-on-credit')
    await type(page, 'Escape', 'F2')
    await picture('pay-momo')
    await type(page, 'F3', 'Kwabena')
    await page.getByText('No Credit Account called').waitFor()
    await picture('pay-no-account')
    for (const _ of 'Kwabena') await type(page, 'Backspace')
    await type(page, 'F8')
    await picture('pay-buyer')
    await type(page, 'Abokobi Presbyterian Women’s Fellowship Clinic', 'Tab', '/', 'Enter')
    await picture('pay-buyer-refused')
    await type(page, 'Backspace', 'c0004217789', 'Enter')
    await picture('pay-buyer-named')
    await type(page, 'Escape', 'F1', '200', 'Enter')
    await page.getByText('No printer is set up').waitFor()
    await picture('pay-done')

    const printer = await openReceiptPrinter()
    const request = {
      type: 'setHardware',
      setup: { printer: { kind: 'network', host: '127.0.0.1', port: printer.port }, paper: '80mm', drawerPin: 2 },
    } as const
    await page.evaluate(asked => corvessaWriter.call({ kind: 'hardware', request: asked }), request)
    await type(page, 'parac', 'Enter', 'Enter', 'Enter')
    await page.getByText('Drawer opened.').waitFor()
    await picture('pay-done-drawer')
    await type(page, 'F7')
    await page.getByText('Print a copy').waitFor()
    await picture('pay-done-printed')
    await printer.switchOff()
    await type(page, 'parac', 'Enter', 'Enter', 'Enter')
    await page.getByText('The printer didn’t answer').waitFor()
    await picture('pay-done-printer-off')

    await type(page, '40 vitamin', 'Enter', 'F3')
    await page.getByText('over the limit').first().waitFor()
    await picture('pay-over-limit')
    await type(page, '1')
    await page.getByRole('heading', { name: 'Why?' }).waitFor()
    await picture('pay-over-limit-approval')
    await type(page, 'Escape', 'Escape', 'Escape')

    await pageCore(page).core.execute({ type: 'setPharmacySettings', paymentLayout: 'inline' })
    await page.reload()
    await page.getByRole('textbox', { name: 'Find a product' }).waitFor()
    await picture('inline-empty')
    await type(page, '5 parac 5', 'Enter', 'vitamin', 'Enter', 'oral', 'Enter')
    await page.getByText('3 lines').waitFor()
    await picture('inline-basket')
    await type(page, 'F1', '100')
    await picture('inline-change')
    await type(page, 'Backspace', 'Backspace', 'Backspace', 'F5', '20', 'Enter')
    await picture('inline-part')
    await type(page, 'F3')
    await page.getByText('Adom Transport Ltd').first().waitFor()
    await picture('inline-credit')
    await type(page, 'Escape', 'Escape', 'amox', 'Enter', 'F1')
    await page.getByRole('heading', { name: 'Who is this medicine for?' }).waitFor()
    await picture('inline-prescription')
    await type(page, 'F6', '100', 'Enter')
    await page.getByText('The printer didn’t answer').waitFor()
    await picture('inline-done')

    await pageCore(page).core.execute({ type: 'setPharmacySettings', splitTillAtHandover: true })
    await page.getByRole('button', { name: 'Switch staff' }).click()
    await page.getByRole('button', { name: 'Kofi Boateng' }).waitFor()
    await type(page, 'kofi', 'Enter', '5192', 'Enter')
    await page.getByRole('heading', { name: 'Choose your own PIN' }).waitFor()
    await type(page, '8264', 'Enter', '8264', 'Enter')
    await page.getByText('till is still open').waitFor()
    await picture('till-handover')
  },
}
