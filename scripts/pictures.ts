/** `npm run pictures` walks through the program's screens and leaves a picture of each in pictures/. */
import { mkdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { goWalk, walkFiles } from '@corvessa/testing/walk'
import type { Page } from 'playwright-core'
import { ensureBrowser } from './browser.ts'
import buildPage from './build-page.ts'
import { takePaperPictures } from './paper-pictures.ts'

const pictures = path.join(import.meta.dirname, '../pictures')
/** The screens that counters have; the first is that of 1366 by 768 at 150 %. */
const windowSizes = [
  { width: 911, height: 464 },
  { width: 1024, height: 640 },
  { width: 1366, height: 696 },
  { width: 1920, height: 1008 },
]

const takePicture = async (name: string, shown: Page): Promise<void> => {
  for (const size of windowSizes) {
    await shown.setViewportSize(size)
    const picture = `${name}-${size.width}.png`
    await shown.screenshot({ path: path.join(pictures, picture), animations: 'disabled' })
    console.log(`pictures/${picture}`)
  }
}

/** What the counter prints has no screen to walk through. */
const PAPER = 'paper'

ensureBrowser()
const wanted = process.argv.slice(2)
const unknown = wanted.filter(name => name !== PAPER && !walkFiles.has(name))
if (unknown.length > 0) {
  console.error(`There is no walk ${unknown.join(', ')}.`)
  process.exit(1)
}
if (wanted.length === 0) await rm(pictures, { recursive: true, force: true })
await mkdir(pictures, { recursive: true })
if (wanted.length === 0 || wanted.includes(PAPER)) await takePaperPictures(pictures)
const walks = [...walkFiles].filter(([name]) => wanted.length === 0 || wanted.includes(name))
if (walks.length > 0) await buildPage()
for (const [, file] of walks) {
  await goWalk(file, takePicture).catch(error => {
    console.error(error)
    process.exitCode = 1
  })
}
