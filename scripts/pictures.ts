/** `npm run pictures` walks through the program's screens and leaves a picture of each in pictures/. */
import { globSync } from 'node:fs'
import { mkdir, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { program as programFile, setUpPc } from '@corvessa/app/testing'
import { startProgram } from '@corvessa/testing/program'
import type { Walk } from '@corvessa/testing/walk'
import { ensureBrowser } from './browser.ts'
import buildPage from './build-page.ts'
import { takePaperPictures } from './paper-pictures.ts'

const app = path.join(import.meta.dirname, '../app')
const pictures = path.join(import.meta.dirname, '../pictures')
/** The screens that counters have; the first is that of 1366 by 768 at 150 %. */
const windowSizes = [
  { width: 911, height: 464 },
  { width: 1024, height: 640 },
  { width: 1366, height: 696 },
  { width: 1920, height: 1008 },
]

const takePictures = async (file: string): Promise<void> => {
  const { walk }: { walk: Walk } = await import(path.join(app, file))
  const userData = await mkdtemp(path.join(tmpdir(), 'pictures-'))
  if (walk.inNewPharmacy) setUpPc(userData)
  const program = await startProgram(programFile, { args: ['--e2e-hidden', ...walk.args], userData })
  try {
    const page = await program.page()
    await walk.go(page, async (name, shown = page) => {
      for (const size of windowSizes) {
        await shown.setViewportSize(size)
        const picture = `${name}-${size.width}.png`
        await shown.screenshot({ path: path.join(pictures, picture), animations: 'disabled' })
        console.log(`pictures/${picture}`)
      }
    })
  } catch (error) {
    console.error(`${file} did not get through:\n${program.output()}`, error)
    process.exitCode = 1
  } finally {
    await program.stop()
    await rm(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
  }
}

/** What the counter prints has no screen to walk through. */
const PAPER = 'paper'

ensureBrowser()
const wanted = process.argv.slice(2)
const walks = globSync('src/page/**/*.walk.ts', { cwd: app }).filter(
  file => wanted.length === 0 || wanted.includes(path.basename(file, '.walk.ts')),
)
const unknown = wanted.filter(name => name !== PAPER && !walks.some(file => path.basename(file, '.walk.ts') === name))
if (unknown.length > 0) {
  console.error(`There is no walk ${unknown.join(', ')}.`)
  process.exit(1)
}
if (wanted.length === 0) await rm(pictures, { recursive: true, force: true })
await mkdir(pictures, { recursive: true })
if (wanted.length === 0 || wanted.includes(PAPER)) await takePaperPictures(pictures)
if (walks.length > 0) await buildPage()
for (const file of walks.toSorted()) await takePictures(file)
