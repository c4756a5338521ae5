/** A counter for one test: the running program, on a PC that was set up without the cloud and has nobody yet. */
import { openKeyboard } from '@corvessa/testing/keyboard'
import { type RunningProgram, startProgram } from '@corvessa/testing/program'
import axe from 'axe-core'
import type { Locator, Page } from 'playwright-core'
import { expect } from 'vitest'
import '../src/page/kit/clients/bridges.ts'
import { program as file, setUpPc } from '../src/testing.ts'

export interface Counter {
  program: RunningProgram
  page: Page
}

export const startCounter = async (userData: string, ...args: string[]): Promise<Counter> => {
  setUpPc(userData)
  const program = await startProgram(file, { args: ['--e2e-hidden', ...args], userData })
  const page = await program.page()
  return { program, page }
}

/**
 * Types as a person does who never waits: "Tab", "Enter" and the like are keys, everything else is text. A long text in
 * no time at all would be a scan, and so would several short ones. Nobody types the many digits of a barcode quickly.
 *
 * Before each call they have read what the page shows, however soon that is for a person: another key lies between the
 * presses, as on their way there.
 */
export const press = async (page: Page, ...keys: string[]): Promise<void> => {
  if (/^(Enter|Space|F\d+)$/.test(keys[0] ?? '')) await page.keyboard.press('Shift')
  for (const [at, key] of keys.entries()) {
    if (key === 'Enter' && keys[at - 1] === 'Enter') continue // it was pressed with the one before
    if (key === 'Enter' && keys[at + 1] === 'Enter') await pressAgainAndAgain(page, keys.slice(at))
    else if (/^(Tab|Enter|Escape|Backspace|Space|Home|End|Page\w+|F\d|Arrow\w+|\w+\+.+)$/.test(key))
      await page.keyboard.press(key)
    else {
      await page.waitForTimeout(40)
      const keyMs = /^\d{12,}$/.test(key) ? 150 : 50
      await page.keyboard.type(key, { delay: key.length < 8 ? 0 : keyMs })
    }
  }
}

/** Presses Enter as often as these keys begin with it: at once, however long the page takes for the first one. */
const pressAgainAndAgain = (page: Page, keys: string[]): Promise<void> => {
  const other = keys.findIndex(key => key !== 'Enter')
  return scan(page, '', other === -1 ? keys : keys.slice(0, other))
}

/** Keeps a key down until the keyboard has repeated it so many times. */
export const holdDown = async (page: Page, key: string, repeats: number): Promise<void> => {
  await page.keyboard.press('Shift')
  for (let time = 0; time <= repeats; time++) await page.keyboard.down(key)
  await page.keyboard.up(key)
}

/**
 * What a scanner does: a key every 10 ms by its own clock, however busy this machine is, and Enter at the end, unless it
 * was set up without. Some are slower.
 */
export const scan = async (page: Page, code: string, end = ['Enter'], keyMs = 10): Promise<void> => {
  await page.waitForTimeout(50) // nobody types until the very moment of a scan
  const keyboard = await openKeyboard(page)
  const began = Date.now()
  const keys = [...code, ...end]
  // No key comes before its own time, and whatever is typed next comes after all of them.
  while (Date.now() <= began + keys.length * keyMs) await page.waitForTimeout(keyMs)
  // All are on their way before the first has come through: the page takes a pause between two keys for a person's.
  await Promise.all(keys.map((key, at) => keyboard.press(key, began + (at + 1) * keyMs)))
  await keyboard.detach()
}

/**
 * Waits until somebody can have read what the page has come to show: it stands still, and so does the focus. A press that
 * comes sooner belongs to what stood there before.
 */
export const untilRead = (page: Page): Promise<void> =>
  page.evaluate(
    () =>
      new Promise<void>(resolve => {
        let timer: ReturnType<typeof setTimeout>
        const begin = () => {
          clearTimeout(timer)
          timer = setTimeout(done, 450)
        }
        const changes = new MutationObserver(begin)
        const done = () => {
          changes.disconnect()
          window.removeEventListener('focusin', begin)
          resolve()
        }
        changes.observe(document, { attributes: true, characterData: true, childList: true, subtree: true })
        window.addEventListener('focusin', begin)
        begin()
      }),
  )

/** Brings it into sight. What is drawn anew at that moment is looked for again. */
export const bringIntoSight = async (part: Locator): Promise<void> => {
  const isThere = await part.evaluate(element => {
    element.scrollIntoView({ block: 'center' })
    return element.isConnected
  })
  if (!isThere) await bringIntoSight(part)
}

/** Where it stands on the page. */
export const placeOf = async (part: Locator): Promise<{ x: number; y: number; width: number; height: number }> =>
  (await part.boundingBox()) ?? placeOf(part)

/** The usual window, the smallest, and the usual one at 150 % scaling. */
export const WINDOWS = [
  { width: 911, height: 464 },
  { width: 1024, height: 640 },
  { width: 1366, height: 696 },
]

/** Expects that everybody can use what the page shows now, also with a screen reader. */
export const expectUsable = async (page: Page): Promise<void> => {
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axe.source)
  // What still fades in has too little contrast.
  await page.waitForFunction(() =>
    document
      .getAnimations()
      .every(one => one.playState !== 'running' || one.effect?.getTiming().iterations === Infinity),
  )
  const faults: unknown = await page.evaluate(
    'axe.run().then(({ violations }) => violations.map(({ id, nodes }) => [id, ...nodes.map(({ target }) => target.join())]))',
  )
  expect(faults).toEqual([])
}

/** The smallest window at 125 % scaling: what people are called is cut short there, but no amount. */
const NARROWEST = { width: 819, height: 512 }

/** What is cut off at its side, but for a `.cut` list of names, which may be of any length. */
const cutOff = (page: Page): Promise<{ name: string; text: string }[]> =>
  page.evaluate(() =>
    [...document.querySelectorAll('html, body :not(.cut)')]
      .filter(part => part.scrollWidth > part.clientWidth + 1)
      .filter(part => part.matches('html') || getComputedStyle(part).overflowX !== 'visible')
      .map(part => ({ name: part.className, text: part.textContent })),
  )

/** The same in every window, with nothing cut off. */
export const expectUsableInEveryWindow = async (page: Page): Promise<void> => {
  await page.setViewportSize(NARROWEST)
  // The row of product groups fits itself into the window a moment later.
  await expect.poll(async () => (await cutOff(page)).filter(({ text }) => /\d\.\d\d\b/.test(text))).toEqual([])
  for (const size of WINDOWS) {
    await page.setViewportSize(size)
    await expectUsable(page)
    await expect.poll(() => cutOff(page)).toEqual([])
  }
}
