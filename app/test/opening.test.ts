import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { expect, test } from 'vitest'
import { openBrowser, pageAddress, showPage } from './plain-page.ts'

test('while the records open the window says so, and then no longer', async () => {
  const browser = await openBrowser()
  const page = await showPage(browser, file => readFile(path.join(import.meta.dirname, '../dist/page', file)))
  await page.addInitScript(() => {
    const status = new Promise(resolve => Object.assign(window, { recordsOpen: resolve }))
    Object.assign(window, { corvessaDevice: { call: () => status } })
  })
  await page.goto(pageAddress('index.html'))
  const opening = page.getByText('Opening the pharmacy’s records…')
  expect(await opening.isVisible()).toBe(true)
  await page.evaluate("recordsOpen({ ok: true, status: { kind: 'unregistered', codes: false } })")
  await opening.waitFor({ state: 'hidden' })
  await browser.close()
})
