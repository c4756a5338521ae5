/** From `npm start`, which also builds the page, to a sign-in that has taken the first keys: a name and one digit. */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { openRecords } from '@corvessa/app/testing'
import { startProgram } from '@corvessa/testing/program'
import { measure, median } from './measure.ts'
import { startRawBrowser } from './raw-browser.ts'

const npmStart = path.join(import.meta.dirname, '../../scripts/start.ts')
const userData = await mkdtemp(path.join(tmpdir(), 'start-bench-'))
const { core, close } = await openRecords(userData)
// The sign-in awaited below shows a button for this owner, so she must be on record before the
// program first starts.
await core.execute({ type: 'setUpFirstOwner', name: 'Ama Mensah', pin: '4071' })
await close()

const times: number[] = []
const rawTimes: number[] = []
for (let run = 0; run < 5; run++) {
  // The clock starts before the script is launched, so its build counts too.
  const begun = Date.now()
  const program = await startProgram(npmStart, { args: ['--e2e-hidden'], userData })
  const page = await program.page()
  await page.getByRole('button', { name: 'Ama Mensah' }).waitFor()
  await page.keyboard.press('a')
  await page.keyboard.press('Enter')
  await page.keyboard.press('4')
  // Both conditions must hold for one element: the PIN box of the chosen person has the focus.
  await page.locator('input:focus').and(page.getByLabel('PIN for Ama Mensah')).waitFor()
  times.push(Date.now() - begun)
  await program.stop()

  // The bare browser starts only once the program has stopped, so neither slows the other, and
  // taking turns spreads the machine's slow spells over both.
  const rawBegun = Date.now()
  const raw = await startRawBrowser()
  rawTimes.push(Date.now() - rawBegun)
  await raw.stop()
}
measure('npm-start-to-sign-in', { value: median(times), unit: 'ms', raw: median(rawTimes) })
await rm(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
// Ends the process even if something still keeps the event loop alive; by now the result is
// reported and the folder removed.
process.exit()
