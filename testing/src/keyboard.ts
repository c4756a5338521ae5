import type { Page } from 'playwright-core'

/** A keyboard that tells the page when each key was pressed: the page takes a pause between two keys for a person's. */
export interface TimedKeyboard {
  /** Presses a key, or types a character, as if at this time, however late a busy machine comes to it. */
  press(key: string, at: number): Promise<unknown>
  detach(): Promise<void>
}

/** What the browser does by itself at a key goes by its number. */
const KEY_CODES: Record<string, number> = { Backspace: 8, Tab: 9, Enter: 13, Escape: 27 }

export const openKeyboard = async (page: Page): Promise<TimedKeyboard> => {
  const session = await page.context().newCDPSession(page)
  return {
    press: (key, at) => {
      const text = key === 'Enter' ? '\r' : key
      const typed = text.length === 1 ? ({ type: 'keyDown', text } as const) : ({ type: 'rawKeyDown' } as const)
      const event = { key, timestamp: at / 1000, windowsVirtualKeyCode: KEY_CODES[key] ?? 0 }
      return Promise.all([
        session.send('Input.dispatchKeyEvent', { ...event, ...typed }),
        session.send('Input.dispatchKeyEvent', { ...event, type: 'keyUp' }),
      ])
    },
    detach: () => session.detach(),
  }
}
