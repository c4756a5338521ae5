import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { openBrowser, pageAddress, showPage } from '@corvessa/testing/counter-page'
import { expect, test } from 'vitest'
import type { DeviceStatus } from '../src/shared/device-setup.ts'

test('while the records open the window says so, and how far they are worked out anew, and then no longer', async () => {
  const browser = await openBrowser()
  const page = await showPage(browser, file => readFile(path.join(import.meta.dirname, '../dist/page', file)))
  await page.addInitScript(() => {
    const asked: unknown[] = []
    Object.assign(window, { asked, corvessaDevice: { call: () => new Promise(resolve => asked.push(resolve)) } })
  })
  const answer = async (status: DeviceStatus) => {
    await expect.poll(() => page.evaluate('asked.length')).toBe(1)
    await page.evaluate(`asked.shift()({ ok: true, status: ${JSON.stringify(status)} })`)
  }
  await page.goto(pageAddress('index.html'))
  const opening = page.getByText('Opening the pharmacy’s records…')
  const bar = page.getByRole('progressbar', { name: 'Updating the pharmacy’s records' })
  await opening.waitFor()
  for (const done of [200, 300]) {
    await answer({ kind: 'workingOut', done, of: 400 })
    await expect.poll(() => bar.getAttribute('value')).toBe(String(done))
    expect(await opening.isVisible()).toBe(false)
  }
  await answer({ kind: 'unregistered', codes: false })
  await page.getByRole('heading', { name: 'Updating' }).waitFor({ state: 'hidden' })
  expect(await opening.isVisible()).toBe(false)
  await browser.close()
})
