import { openBrowser } from '@corvessa/testing/counter-page'
import type { Walk } from '@corvessa/testing/walk'
import { openToldPage } from '../../../../test/told-page.ts'
import { NOT_REGISTERED } from '../../../shared/backups.ts'
import type { UpdateView } from '../../../shared/updates.ts'

const ready = { state: 'ready', version: '2.4.0', tillOpen: false, notNow: null } satisfies UpdateView
const goods: [string, ...string[]] = ['Paracetamol 500mg', 'Amoxicillin 500mg', 'Vitamin C effervescent 1000mg']
const at = Date.UTC(2026, 6, 17, 14, 32)

/** Shows all strips. The test makes up most of what the page hears, since the running program can't be brought to do it. */
export const walk: Walk = {
  args: [],
  go: async (_, picture) => {
    const browser = await openBrowser()
    const counter = await openToldPage(browser, { goods })
    const { page, says, later } = counter
    const shows = async (text: string, name: string) => {
      await page.getByText(text).first().waitFor()
      await picture(name, page)
    }

    says.update = { ...ready, tillOpen: true }
    await later()
    await shows('It installs when Corvessa closes, once the till is closed.', 'strip-update-till-open')
    says.update = ready
    await later()
    await shows('or restart now', 'strip-update')
    await page.getByRole('button', { name: 'Restart and update' }).click()
    await shows('Getting ready to restart…', 'strip-update-asked')
    says.update = { ...ready, notNow: 'backup' }
    await later()
    await shows('couldn’t be saved', 'strip-update-no-backup')
    says.update = { state: 'restarting', version: '2.4.0' }
    await later()
    await shows('Updating Corvessa', 'strip-update-restarting')
    says.update = { state: 'none' }

    counter.notReaching = true
    await later()
    await shows('This PC can’t reach your other PCs.', 'strip-lan')
    counter.notReaching = false
    says.heldEntries = { count: 3 }
    await later()
    await shows('3 Entries can’t be sent yet.', 'strip-held')
    says.heldEntries = { count: 0 }
    says.arriving = { held: 13_007, of: 35_098 }
    await page.reload()
    await shows('13,007 of 35,098', 'strip-arriving')
    says.arriving = null

    const replacing = {
      prefix: 'AA',
      name: 'Front till',
      state: 'draining',
      reachable: true,
      retireAsked: false,
    } as const
    says.replacing = replacing
    await page.reload()
    await shows('is sending the sales it still holds', 'strip-replacing')
    await page.getByRole('button', { name: 'Don’t wait' }).click()
    await shows('Retire PC AA without waiting?', 'strip-replacing-question')
    says.replaceNow = { ...replacing, retireAsked: true }
    await page.keyboard.press('Enter')
    await shows('Retiring it now.', 'strip-replacing-retiring')

    says.replacing = { ...replacing, reachable: false }
    says.update = { ...ready, tillOpen: true }
    says.heldEntries = { count: 1 }
    counter.notReaching = true
    await later()
    await shows('1 Entry can’t be sent yet.', 'strips-all')

    says.replacing = null
    says.update = { state: 'none' }
    says.heldEntries = { count: 0 }
    counter.notReaching = false
    says.ownRetirement = { at, reason: 'replaced', replacedBy: 'kb' }
    const waits = { entries: 5, sales: 1, oldestAt: at, backedUpAt: at, checkedAt: at }
    says.backup = { ...NOT_REGISTERED, ...waits, registered: true, retired: true }
    await page.reload()
    await shows('couldn’t send', 'retired')
    await page.getByRole('button', { name: /^Backup: / }).click()
    await shows('sends nothing more', 'retired-backup')
    await page.keyboard.press('Escape')
    await page.getByRole('button', { name: 'Set it up afresh' }).click()
    await shows('Set this PC up afresh?', 'retired-question')
    await page.keyboard.press('Enter')
    await shows('couldn’t be set up afresh', 'retired-failed')
    await page.keyboard.press('Control+2')
    await shows('This PC was retired', 'retired-elsewhere')
    await counter.close()

    const seller = await openToldPage(browser, { who: 'seller' })
    seller.says.ownRetirement = { at, reason: 'lost', replacedBy: null }
    await seller.later()
    await seller.page.getByText('Tell the Owner').waitFor()
    await picture('retired-seller', seller.page)
    await seller.close()
    await browser.close()
  },
}
