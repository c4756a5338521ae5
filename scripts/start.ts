/** `npm start`: builds the page and starts the program from its sources, on demonstration data unless told otherwise. */
import { spawn } from 'node:child_process'
import path from 'node:path'
import { ensureBrowser } from './browser.ts'
import buildPage from './build-page.ts'

const app = path.join(import.meta.dirname, '../app')

ensureBrowser()
await buildPage()

const args = process.argv.slice(2)
if (!args.some(arg => arg.startsWith('--seed-demo'))) args.push('--seed-demo')
const hasScreen = process.platform !== 'linux' || process.env.DISPLAY || process.env.WAYLAND_DISPLAY
if (!hasScreen) {
  args.push('--e2e-hidden')
  console.log('There is no screen here: Corvessa runs, but its window is hidden. Ctrl+C ends it.')
  console.log('To see the window, run npm start in a desktop session. npm run pictures writes pictures of the screens.')
}

const program = spawn(process.execPath, [path.join(app, 'src/main/main.ts'), ...args], { stdio: 'inherit' })
// A signal from the terminal reaches the program too, and its end is this one's.
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => {})
program.once('exit', code => process.exit(code ?? 1))
