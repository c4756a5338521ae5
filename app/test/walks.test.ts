import { goWalk, walkFiles } from '@corvessa/testing/walk'
import type { Page } from 'playwright-core'
import { describe, test } from 'vitest'

/** The usual window, and at 150 %, where there is least room. */
const USUAL = { width: 1366, height: 696 }
const NARROW = { width: 911, height: 464 }

const scrolledSideways = (page: Page): Promise<string[]> =>
  page.evaluate(() =>
    [...document.querySelectorAll('*')]
      .filter(part => part.scrollWidth > part.clientWidth + 1)
      .filter(part => part.matches('html') || /auto|scroll/.test(getComputedStyle(part).overflowX))
      .map(part => part.className),
  )

describe.concurrent('the walk to a screen’s pictures gets through, and nothing on the way is too wide', () => {
  test.for([...walkFiles])('%s', async ([, file], { expect }) =>
    goWalk(file, async (picture, page) => {
      await page.setViewportSize(NARROW)
      await expect.poll(() => scrolledSideways(page), { message: picture }).toEqual([])
      await page.setViewportSize(USUAL)
    }),
  )
})
