import type { Locator, Page } from 'playwright-core'
import type { Chance } from './chance.ts'
import { openKeyboard } from './keyboard.ts'

/** A person at the counter, who types at a pace of their own and doesn't wait for the screen. */
export interface Typist {
  /** Somebody else types from now on, with so many ms from one key to the next, and sometimes half as many again. */
  sitDown(keyMs: number): void
  /**
   * "Enter", "F1" and the like are keys, "…" is a look at the screen or the customer, "…Add" waits until the screen has said
   * "Add" and it has been read, and everything else is text.
   */
  type(...keys: string[]): Promise<void>
  scan(barcode: string, scanner: { keyMs: number; end: 'Enter' | 'Tab' }): Promise<void>
  /** Sees it, and leads the mouse there. */
  click(what: Locator): Promise<void>
  /** Everything that was pressed so far, each with its time in ms. */
  pressed(): string
}

/** To read what is new takes people this long or longer. */
const LOOK_MS = 500

const IS_WHOLE = /^(Enter|Escape|Backspace|F\d|….*)$/

export const openTypist = async (page: Page, chance: Chance): Promise<Typist> => {
  const keyboard = await openKeyboard(page)
  let keyMs = 0
  /** When the last key was due, and with it all that was pressed. */
  let now = Date.now()
  const began = now
  const pressed: string[] = []
  /** By how many ms the latest one has reached the page after its time. */
  let late = 0

  const until = async (time: number) => {
    while (Date.now() < time) await new Promise(resolve => setTimeout(resolve, time - Date.now()))
  }
  const note = (what: string) => void pressed.push(`${Math.round(now - began)} ${what}`)
  const send = (key: string, at: number) => {
    late = Math.max(late, Date.now() - at)
    // Nobody waits for the page; once it is closed, nothing hears them.
    keyboard.press(key, at).catch(() => {})
  }
  const see = async (what: Locator) => {
    await what.waitFor()
    now = Math.max(now, Date.now()) + LOOK_MS + chance.below(LOOK_MS)
    await until(now)
  }

  return {
    sitDown: ms => {
      keyMs = ms
      now = Math.max(now, Date.now())
      note(`SITS DOWN, ${keyMs} ms a key`)
    },
    type: async (...keys) => {
      for (const key of keys.flatMap(text => (IS_WHOLE.test(text) ? [text] : [...text]))) {
        if (key === '…') now += LOOK_MS + chance.below(LOOK_MS)
        else if (key.startsWith('…')) await see(page.getByText(key.slice(1)).first())
        else {
          now += keyMs + chance.below(keyMs / 2)
          note(key)
          await until(now)
          send(key, now)
        }
      }
    },
    scan: async (barcode, scanner) => {
      now += 100 + chance.below(400)
      note(`scans ${barcode} ${scanner.end}, ${scanner.keyMs} ms a key`)
      const keys = [...barcode, scanner.end].map((key, place) => ({ key, at: now + place * scanner.keyMs }))
      now = keys.at(-1)!.at
      // A timer of this machine is not as exact as a quick scanner: all its keys are on their way before the first is heard.
      if (scanner.keyMs < 40) await until(now)
      for (const { key, at } of keys) {
        await until(at)
        send(key, at)
      }
    },
    click: async what => {
      await see(what)
      const { x, y, width, height } = (await what.boundingBox())!
      const name = (await what.getAttribute('aria-label')) ?? (await what.innerText())
      now = Date.now()
      note(`clicks ${name}`)
      await page.mouse.click(x + width / 2, y + height / 2)
    },
    pressed: () => `${pressed.join(', ')} (the latest key came ${late} ms late)`,
  }
}
