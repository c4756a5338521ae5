/*
 * Walks through the staff screen of the demo pharmacy and takes a picture at each stop. It first
 * sets up two registrations and a new person through the core, then works the page by keys and
 * clicks. The steps build on each other, and each waits for a text or button before its picture so
 * that the page has caught up.
 */
import { calendarDateAt } from '@corvessa/domain-core/rules'
import type { Walk } from '@corvessa/testing/walk'
import { press } from '../../../../../test/counter.ts'
import { pageCore, signInToDemo } from '../../../../../test/page-core.ts'

const DAY_MS = 24 * 60 * 60 * 1000

export const walk: Walk = {
  args: ['--seed-demo'],
  go: async (page, picture) => {
    await signInToDemo(page)
    const { core } = pageCore(page)
    const here = await core.query({ type: 'staff' })
    const register = async (name: string, number: string, inDays: number) => {
      const staffMemberId = here.find(person => person.name === name)?.staffMemberId ?? ''
      // Counted from today and turned into a date in Accra, so the registrations are equally far
      // from expiring whenever the walk runs.
      const expiry = calendarDateAt(Date.now() + inDays * DAY_MS, 'Africa/Accra')
      await core.execute({ type: 'setPharmacistRegistration', staffMemberId, number, expiry })
    }
    await register('Kofi Boateng', 'PC-10342', 19)
    await register('Ama Mensah', 'PC-04417', 300)
    await core.execute({
      type: 'addStaffMember',
      name: 'Kwame Nkrumah Acheampong',
      roleIds: ['counterStaff'],
      oneTimePin: '8305',
    })

    await press(page, 'Control+6')
    await page.getByText('Kofi Boateng’s Pharmacist Registration expires').waitFor()
    await picture('staff')
    await press(page, 'ArrowDown', 'ArrowDown', 'ArrowDown')
    // This button exists only once the roles are read and the picked person is manageable and no
    // owner.
    await page.getByRole('button', { name: 'Save Roles' }).waitFor()
    await picture('staff-person')
    await page.setViewportSize({ width: 1366, height: 696 })
    await page.getByRole('button', { name: 'Remove from this pharmacy' }).click()
    await page.getByRole('button', { name: 'Keep' }).waitFor()
    await picture('staff-removal')
    await page.getByRole('button', { name: 'Add a staff member' }).click()
    // Sends a name without any role, to bring up the message awaited next.
    await press(page, 'Esi Owusu', 'Enter')
    await page.getByText('Pick at least one Role.').waitFor()
    await picture('staff-add')
    // Without exact, longer names that contain this word would match too.
    await page.getByRole('button', { name: 'Roles', exact: true }).click()
    await page.getByText('Held here by').first().waitFor()
    await press(page, 'ArrowDown')
    await page.getByRole('button', { name: 'Save Role' }).waitFor()
    await picture('staff-roles')
  },
}
