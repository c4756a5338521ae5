import type { Walk } from '@corvessa/testing/walk'
import { press } from '../../../../../test/counter.ts'
import { pageCore, signInToDemo } from '../../../../../test/page-core.ts'

export const walk: Walk = {
  args: ['--seed-demo'],
  go: async (page, picture) => {
    const { core } = pageCore(page)
    await signInToDemo(page)
    await press(page, 'Control+6')
    await page.getByRole('tab', { name: 'Product Groups' }).click()
    await page.getByRole('heading', { name: 'Pain & fever' }).waitFor()
    await page
      .getByRole('button', { name: /Take .* out of Pain/ })
      .first()
      .waitFor()
    await picture('groups')
    await page.getByRole('button', { name: 'Rename Pain & fever' }).click()
    await press(page, 'malaria', 'Enter')
    await page.getByText('There is already a group with that name.').waitFor()
    await picture('groups-name-taken')
    await press(page, 'Escape')
    await page.getByRole('button', { name: 'Delete Pain & fever' }).click()
    await picture('groups-delete')
    await press(page, 'Escape')
    for (const { groupId } of await core.query({ type: 'productGroups' })) {
      await core.execute({ type: 'deleteProductGroup', groupId })
    }
    await press(page, 'Control+1', 'Control+6')
    await page.getByText('No Product Groups yet.').waitFor()
    await picture('groups-none')
  },
}
