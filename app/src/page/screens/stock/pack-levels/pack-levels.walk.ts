/*
 * Walks through a demo with two changed stock items: from the products screen's notice to the
 * table, then keeping the pharmacy's packs for Amoxicillin. Waiting for a text before each picture
 * keeps a half-drawn page out of it.
 */
import type { Walk } from '@corvessa/testing/walk'
import { press, untilRead } from '../../../../../test/counter.ts'
import { signInToDemo } from '../../../../../test/page-core.ts'

export const walk: Walk = {
  args: ['--seed-demo=catalogue-change'],
  go: async (page, picture) => {
    await signInToDemo(page)
    await press(page, 'Control+4')
    await page.getByText('2 Stock Items have Pack Level changes to choose').waitFor()
    await press(page, 'Alt+p')
    await page.getByText('1–2 of 2').waitFor()
    await picture('pack-levels')
    await untilRead(page)
    await page.getByRole('button', { name: /^Keep the Pack Levels Amoxicillin/ }).click()
    await page.getByText('keeps its own Pack Levels.').waitFor()
    await picture('pack-levels-kept')
    // The decided row has left the waiting view, so it is looked for under the other filter.
    await page.getByRole('button', { name: 'Kept ours', exact: true }).click()
    await page.getByText('Amoxicillin').first().waitFor()
    await picture('pack-levels-kept-ours')
  },
}
