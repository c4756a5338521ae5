/**
 * The whole program: how soon after its start the page shows its first screen, for which it has asked the records, on a
 * new PC and on one with years of them; and how long a question of the page takes to the records and back.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { openRecords, program } from '@corvessa/app/testing'
import { writeEntriesOf } from '@corvessa/domain-core/testing'
import { openTill, stockShelves } from '@corvessa/testing'
import { type RunningProgram, startProgram } from '@corvessa/testing/program'
import { measure, median, medianTime } from './measure.ts'
import { startRawBrowser } from './raw-browser.ts'

const args = ['--e2e-hidden']

/** When the largest part of the screen was painted, by the browser's own account. */
const firstScreenAt = async (running: RunningProgram): Promise<number> => {
  const page = await running.page()
  await page.locator('h1').waitFor()
  return page.evaluate(
    () =>
      new Promise<number>(resolve => {
        const observer = new PerformanceObserver(list => {
          resolve(performance.timeOrigin + (list.getEntries().at(-1)?.startTime ?? Number.NaN))
        })
        observer.observe({ type: 'largest-contentful-paint', buffered: true })
      }),
  )
}

const startTime = async (userData: string): Promise<number> => {
  const times: number[] = []
  for (let run = 0; run < 5; run++) {
    const begun = Date.now()
    const running = await startProgram(program, { args, userData })
    times.push((await firstScreenAt(running)) - begun)
    await running.stop()
  }
  return median(times)
}

const rawStartTime = async (): Promise<number> => {
  const times: number[] = []
  for (let run = 0; run < 5; run++) {
    const begun = Date.now()
    const raw = await startRawBrowser()
    times.push(Date.now() - begun)
    await raw.stop()
  }
  return median(times)
}

const record = async (userData: string, entries: number): Promise<void> => {
  const { core, close } = await openRecords(userData)
  const write = writeEntriesOf(core)
  for (let from = 0; from < entries; from += 1000)
    await write(async (_, add) => {
      for (let at = from; at < from + 1000; at++)
        await add('regulatoryAttributesSet', { productId: `product ${at % 500}`, controlled: at % 2 === 0, by: 'ama' })
    })
  await close()
}

const userData = await mkdtemp(path.join(tmpdir(), 'program-bench-'))
const { core, close } = await openRecords(userData)
const owner = await core.execute({ type: 'setUpFirstOwner', name: 'Ama Mensah', pin: '4071' })
const goods = await stockShelves({ core }, ['Soap', 'Gauze', 'Zinc'])
await openTill({ core })
await close()

const raw = await rawStartTime()
measure('program-start-empty-log', { value: await startTime(userData), unit: 'ms', raw })
await record(userData, 100_000)
measure('program-start-100000-entries', { value: await startTime(userData), unit: 'ms', raw })

const running = await startProgram(program, { args, userData })
const page = await running.page()
await page.locator('h1').waitFor()
const empty = await startRawBrowser()

/** From the page's call to its answer, beside a message of that length to an empty program and back. */
const measureCall = async (name: string, runs: number, call: object): Promise<void> => {
  const text = JSON.stringify(call)
  const value = await page.evaluate(`(async () => {
    const medianTime = ${medianTime}
    const median = ${median}
    return medianTime(${runs}, () => corvessaWriter.call(${text}))
  })()`)
  measure(name, { value: Number(value), unit: 'ms', raw: await medianTime(runs, () => empty.echo(text)) })
}

await measureCall('program-query', 500, { kind: 'query', query: { type: 'staff' } })
const signIn = { type: 'signIn', ...owner, pin: '4071' }
await page.evaluate(`corvessaWriter.call(${JSON.stringify({ kind: 'execute', command: signIn })})`)
const lines = goods.map(item => ({ ...item, quantity: 1 }))
const sale = { type: 'recordSale', lines, payments: [{ method: 'cash' }] }
await measureCall('program-sale', 300, { kind: 'execute', command: sale })
await empty.stop()
await running.stop()
await rm(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
process.exit()
