/** The desktop shell alone: how fast its window opens, and how fast the page talks with a child process. */
import path from 'node:path'
import { startProgram } from '@corvessa/testing/program'
import { measure, median, medianTime } from './measure.ts'
import { startRawBrowser } from './raw-browser.ts'

const testProgram = path.join(import.meta.dirname, '../../shell/test-program/main.ts')

const starts: number[] = []
const rawStarts: number[] = []
for (let run = 0; run < 5; run++) {
  const begun = Date.now()
  const program = await startProgram(testProgram, { args: ['--hidden'] })
  const page = await program.page()
  await page.locator('body[data-ready]').waitFor()
  starts.push(Number(await page.locator('body').getAttribute('data-first-script')) - begun)
  await program.stop()

  const rawBegun = Date.now()
  const raw = await startRawBrowser()
  rawStarts.push(Date.now() - rawBegun)
  await raw.stop()
}
measure('window-start-to-first-script', { value: median(starts), unit: 'ms', raw: median(rawStarts) })

const program = await startProgram(testProgram, { args: ['--hidden'] })
const page = await program.page()
await page.locator('body[data-ready]').waitFor()
const raw = await startRawBrowser()

const short = { text: 'x'.repeat(190) }
const products = Array.from({ length: 10_700 }, (_, id) => ({
  id,
  name: `Paracetamol 500 mg tablets ${id}`,
  price: 1_234 + id,
  stock: id % 50,
  unit: 'tablet',
}))
for (const [name, message, trips] of [
  ['window-round-trip-200-bytes', short, 500],
  ['window-round-trip-1-mb', products, 60],
] as const) {
  // Timed in the page itself, without what the test driver adds.
  const value = await page.evaluate(`(async () => {
    const message = ${JSON.stringify(message)}
    const medianTime = ${medianTime}
    const median = ${median}
    return medianTime(${trips}, () => window.echo(message))
  })()`)
  const text = JSON.stringify(message)
  measure(name, { value: Number(value), unit: 'ms', raw: await medianTime(trips, () => raw.echo(text)) })
}
await raw.stop()
await program.stop()
