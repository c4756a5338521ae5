import type { Locator, Page } from 'playwright-core'
import type { Chance } from './chance.ts'

/**
 * A person at the counter, who types at a pace of their own and doesn't wait for the screen. The page hears of each key when it
 * was due, however busy this machine is: it takes a pause between two keys for a person's.
 */
export interface Typist {
  /** Somebody else types from now on, with so many ms from one key to the next, and sometimes half as many again. */
  sitDown(keyMs: number): void
  /** "Enter", "F1" and the like are keys, "…" is a look at the screen or the customer, and everything else is text. */
  type(...keys: string[]): Promise<void>
  scan(barcode: string, scanner: { keyMs: number; end: 'Enter' | 'Tab' }): Promise<void>
  /** Waits until it is there, and has been read. */
  read(what: Locator): Promise<void>
  /** Sees it, and leads the mouse there. */
  click(what: Locator): Promise<void>
  /** Everything that was pressed so far, each with its time in ms. */
  pressed(): string
}

/** To read what is new takes people this long or longer. */
const LOOK_MS = 500

/** What the browser does by itself at a key goes by its number. */
const KEY_CODES: Record<string, number> = { Backspace: 8, Tab: 9, Enter: 13, Escape: 27 }

export const openTypist = async (page: Page, chance: Chance): Promise<Typist> => {
  const keyboard = await page.context().newCDPSession(page)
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
    const text = key === 'Enter' ? '\r' : key.length === 1 ? key : undefined
    const event = { key, timestamp: at / 1000, windowsVirtualKeyCode: KEY_CODES[key] ?? 0 }
    const sent = [
      keyboard.send('Input.dispatchKeyEvent', {
        ...event,
        type: text ? 'keyDown' : 'rawKeyDown',
        ...(text && { text }),
      }),
      keyboard.send('Input.dispatchKeyEvent', { ...event, type: 'keyUp' }),
    ]
    // Nobody waits for the page; once it is closed, nothing hears them.
    for (const one of sent) one.catch(() => {})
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
      note(`SOMEBODY WITH ${keyMs} ms A KEY`)
    },
    type: async (...keys) => {
      for (const key of keys.flatMap(text => (/^(Enter|Escape|Backspace|F\d)$/.test(text) ? [text] : [...text]))) {
        now += key === '…' ? LOOK_MS + chance.below(LOOK_MS) : keyMs + chance.below(keyMs / 2)
        if (key === '…') continue
        note(key)
        await until(now)
        send(key, now)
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
    read: see,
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
