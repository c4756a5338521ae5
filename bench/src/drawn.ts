import type { Page } from 'playwright-core'

/**
 * The milliseconds from a key press until the first frame that shows what it brings. `brings` is what becomes true in the page
 * then: `await drawnAfter(page, 'Enter', "document.querySelector('.row')")`.
 */
export const drawnAfter = async (page: Page, key: string, brings: string): Promise<number> => {
  await page.keyboard.press('Shift') // the same key at once again would be a slip, and do nothing
  await page.evaluate(`{
    window.drawn = new Promise(resolve => {
      addEventListener('keydown', ({ timeStamp }) => {
        const look = () => {
          if (!(${brings})) return
          watch.disconnect()
          requestAnimationFrame(() => {
            const painted = new MessageChannel()
            painted.port1.onmessage = () => resolve(performance.now() - timeStamp)
            painted.port2.postMessage(null)
          })
        }
        const watch = new MutationObserver(look)
        watch.observe(document.body, { subtree: true, childList: true, characterData: true, attributes: true })
      }, { capture: true, once: true })
    })
    undefined
  }`)
  await page.keyboard.press(key)
  return Number(await page.evaluate('drawn'))
}
