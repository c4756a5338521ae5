import type { Walk } from '@corvessa/testing/walk'

export const walk: Walk = {
  args: [],
  go: async (page, picture) => {
    await page.getByRole('heading').first().waitFor()
    await picture('start')
  },
}
