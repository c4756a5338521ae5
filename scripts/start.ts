/**
 * `npm start`: builds the page and starts the program from its sources, on a PC that needs no registration; with a cloud's
 * address, on one that is still to be registered there.
 */
import path from 'node:path'
import { ensureBrowser } from './browser.ts'
import buildPage from './build-page.ts'

ensureBrowser()
await buildPage()

const args = process.argv.slice(2)
if (!args.some(arg => /^--(seed-demo|cloud-url=)/.test(arg))) args.push('--seed-demo')
const hasScreen = process.platform !== 'linux' || process.env.DISPLAY || process.env.WAYLAND_DISPLAY
if (!hasScreen) {
  args.push('--e2e-hidden')
  console.log('There is no screen here: Corvessa runs, but its window is hidden. Ctrl+C ends it.')
  console.log('To see the window, run npm start in a desktop session. npm run pictures writes pictures of the screens.')
}

const program = path.join(import.meta.dirname, '../app/src/main/main.ts')
process.argv = [process.execPath, program, ...args]
await import(program)
