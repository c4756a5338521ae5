/** The running program, asked as its page asks it; killed while it records; and started where it can't go on. */
import { execFileSync } from 'node:child_process'
import { mkdir, mkdtemp, readFile, rm, symlink, truncate, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { readEscPos } from '@corvessa/receipt'
import { chanceOf, verifyChain } from '@corvessa/testing'
import { openReceiptPrinter } from '@corvessa/testing/paper'
import { childPid, type RunningProgram, startProgram } from '@corvessa/testing/program'
import type { Page } from 'playwright-core'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { DeviceCall } from '../src/shared/device-setup.ts'
import type { WriterAnswer, WriterRequest } from '../src/shared/writer-requests.ts'
import { program as file, openRecords, setUpPc } from '../src/testing.ts'
import '../src/page/kit/clients/bridges.ts'

let folder: string
let userData: string
const running: RunningProgram[] = []

beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'program-'))
  userData = path.join(folder, 'data')
})
afterEach(async () => {
  for (const program of running.splice(0)) await program.stop()
  await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
})

const start = async (...args: string[]): Promise<RunningProgram> => {
  setUpPc(userData)
  const program = await startProgram(file, { args: ['--e2e-hidden', ...args], userData })
  running.push(program)
  return program
}

/** The page once it can ask: it is told what this PC is when the records are open. */
const pageOf = async (program: RunningProgram): Promise<Page> => {
  const page = await program.page()
  await page.waitForFunction(async () => 'corvessaDevice' in window && (await corvessaDevice.call({ kind: 'status' })))
  return page
}

const ask = (page: Page, request: WriterRequest): Promise<WriterAnswer<unknown>> =>
  page.evaluate(asked => corvessaWriter.call<unknown>(asked), request)

const result = async <Result>(page: Page, request: WriterRequest): Promise<Result> => {
  const answer = await page.evaluate(asked => corvessaWriter.call<Result>(asked), request)
  if (!answer.ok) throw new Error(`${answer.error.code}: ${answer.error.message}`)
  return answer.result as Result
}

const pin = '4071'
const setUpOwner = (page: Page) =>
  result<{ staffMemberId: string }>(page, {
    kind: 'execute',
    command: { type: 'setUpFirstOwner', name: 'Ama Mensah', pin },
  })
const namePc = async (page: Page, name: string) => {
  const { pcs } = await result<{ pcs: { deviceId: string }[] }>(page, { kind: 'pcs' })
  return ask(page, { kind: 'execute', command: { type: 'namePc', deviceId: pcs[0]?.deviceId, name } })
}
const staff = (page: Page) => result<{ staffMemberId: string }[]>(page, { kind: 'query', query: { type: 'staff' } })

/** The records, once no program runs on them. */
const recorded = async () => {
  const { core, close } = await openRecords(userData)
  const log = await core.query({ type: 'entries' })
  await close()
  return log
}

const refused = (code: string, message: string) => ({ ok: false, error: { code, message } })

test('the page is answered, refused, and told nothing of a fault', async () => {
  const program = await start()
  const page = await pageOf(program)
  const { staffMemberId } = await setUpOwner(page)

  // A PIN takes its time to check. Other requests don't wait for it.
  const order = await page.evaluate(
    async command => {
      const answered: string[] = []
      await Promise.all([
        corvessaWriter.call({ kind: 'execute', command }).then(() => answered.push('sign-in')),
        corvessaWriter.call({ kind: 'pcs' }).then(() => answered.push('PCs')),
      ])
      return answered
    },
    { type: 'signIn', staffMemberId, pin },
  )
  expect(order).toEqual(['PCs', 'sign-in'])

  expect(await ask(page, { kind: 'execute', command: { type: 'namePc', deviceId: 'x', name: 'Front' } })).toEqual(
    refused('unknownPc', "That PC isn't one in use here."),
  )
  const unknown: WriterRequest = JSON.parse('{"kind":"toString"}')
  expect(await ask(page, unknown)).toEqual(refused('internal', "The writer doesn't understand this request."))
  expect(await ask(page, { kind: 'query', query: { type: 'entries' } })).toEqual(
    refused('unknownQuery', 'There is no query "entries".'),
  )
  const faulty: WriterRequest = JSON.parse('{"kind":"draft","request":{"type":"read","draft":"sale"}}')
  expect(await ask(page, faulty)).toEqual(refused('internal', 'Something went wrong.'))
  await program.said('writer: request failed Error: Not a draft this PC keeps.')
})

test('a hostile script in the page ends nothing with what it says, and brings no PIN into the log', async () => {
  const program = await start()
  const page = await pageOf(program)
  /** The bridge sends this in place of its own words, since the script has changed what it works with. */
  const say = (text: string) =>
    page.evaluate(said => {
      const { push } = Array.prototype
      Array.prototype.push = function () {
        Array.prototype.push = push
        return push.call(this, said)
      }
      void corvessaDevice.call({ kind: 'status' })
    }, text)

  const deep = `["$bytes","4071",${'['.repeat(100_000)}${']'.repeat(100_000)}]`
  const toWriter = '.message 3 ' // the first port that the page was given
  const unreadable = ['', '.call 1 {"pin":"4071"', `.call 1 ${deep}`, `${toWriter}{"pin":"4071"`, `${toWriter}${deep}`]
  const odd = ['.call 1 null', '.call x [{"toString":null}]', `${toWriter}null`, '.message 2 {"id":1}', '.close 1e99 ']
  for (const text of [...unreadable, ...odd]) await say(text)

  expect(await ask(page, { kind: 'pcs' })).toMatchObject({ ok: true })
  expect(await page.evaluate(() => corvessaDevice.call({ kind: 'status' }))).toMatchObject({ ok: true })
  const dropped = () => program.output().match(/^A message that can't be read was dropped$/gm)
  await expect.poll(dropped).toHaveLength(unreadable.length)
  expect(program.output()).not.toContain('4071')
})

test('each load of the page is answered by itself, and only it can ask main', async () => {
  const program = await start()
  const page = await pageOf(program)
  const { staffMemberId } = await setUpOwner(page)

  // What the first load still waits for must not answer the second, whose requests have the same numbers.
  await page.evaluate(
    command => {
      for (let number = 0; number < 20; number++) void corvessaWriter.call({ kind: 'execute', command })
    },
    { type: 'signIn', staffMemberId, pin },
  )
  await page.reload()
  await pageOf(program)
  const staff = await page.evaluate(() =>
    Promise.all(Array.from({ length: 20 }, () => corvessaWriter.call({ kind: 'query', query: { type: 'staff' } }))),
  )
  expect(staff).toHaveLength(20)
  for (const answer of staff) expect(answer).toMatchObject({ ok: true, result: [{ staffMemberId }] })
  // This PIN is checked after all of theirs.
  expect(await ask(page, { kind: 'execute', command: { type: 'setUpFirstOwner', name: 'Kofi', pin } })).toMatchObject({
    error: { code: 'alreadySetUp' },
  })
  expect(await ask(page, { kind: 'query', query: { type: 'session' } })).toEqual({ ok: true, result: null })

  expect(await page.evaluate(() => corvessaDevice.call({ kind: 'status' }))).toEqual({
    ok: true,
    status: { kind: 'ready', registered: false, ownerToSetUp: null },
  })
  const unheardOf: DeviceCall = JSON.parse('{"kind":"signIn"}')
  expect(await page.evaluate(call => corvessaDevice.call(call), unheardOf)).toEqual({
    ok: false,
    failure: { code: 'refused' },
  })
  const inFrame = await page.evaluate(() => {
    const frame = document.body.appendChild(document.createElement('iframe'))
    return Object.keys(frame.contentWindow ?? {}).filter(name => /corvessa/i.test(name))
  })
  expect(inFrame).toEqual([])
})

test('the writer killed while it records loses nothing that it confirmed, and main says that it stopped', async () => {
  const chance = chanceOf(Date.now())
  const confirmed: string[] = []

  const checkRecords = async () => {
    const log = await recorded()
    verifyChain(log)
    const names = new Set(log.map(({ payload }) => (payload as { name?: string }).name))
    expect(confirmed.filter(name => !names.has(name))).toEqual([])
  }
  const killWhileRecording = async (round: number) => {
    const program = await start()
    const page = await pageOf(program)
    const [owner] = await staff(page)
    if (owner) await ask(page, { kind: 'execute', command: { type: 'signIn', ...owner, pin } })
    else await setUpOwner(page)

    const writer = await childPid(program, 'Corvessa writer')
    const { pcs } = await result<{ pcs: { deviceId: string }[] }>(page, { kind: 'pcs' })
    let left = 1 + chance.below(60)
    await page.exposeFunction('confirmed', (name: string) => {
      confirmed.push(name)
      if (--left === 0) process.kill(writer, 'SIGKILL')
    })
    await page.evaluate(
      `for (const line of ['a', 'b', 'c']) (async () => {
        for (let number = 0; ; number++) {
          const name = '${round}' + line + number
          const command = { type: 'namePc', deviceId: '${pcs[0]?.deviceId}', name }
          const { ok } = await corvessaWriter.call({ kind: 'execute', command })
          if (ok) confirmed(name)
        }
      })()
      null`,
    )
    expect(await program.ended).toBe(1)
    expect(program.output()).toContain(
      'Corvessa has stopped: The part of Corvessa that saves Sales stopped unexpectedly (code 1).',
    )
    await checkRecords()
  }

  for (let round = 0; round < 4; round++) await killWhileRecording(round)
  expect(confirmed.length).toBeGreaterThanOrEqual(4)
})

const databaseFile = () => path.join(userData, 'pharmacy.db')

/** The records as they lie on the disk, with those not yet moved into their place. */
const onDisk = () =>
  Promise.all(
    ['', '-wal'].map(async end => (await readFile(databaseFile() + end).catch(() => null))?.toString('latin1')),
  )

const endsSaying = async (sentence: string) => {
  const before = await onDisk()
  const program = await start()
  expect(await program.ended).toBe(1)
  expect(program.output()).toContain(`Corvessa can't start: ${sentence}`)
  expect((await onDisk()).map((file, at) => file === before[at])).toEqual([true, true])
}

test('a start that finds its files spoiled says which, and changes nothing of them', async () => {
  const first = await start()
  await setUpOwner(await pageOf(first))
  process.kill(await childPid(first, 'Corvessa writer'), 'SIGKILL')
  await first.ended
  const sealedFile = path.join(userData, 'device.sealed')
  const sealed = await readFile(sealedFile)

  await rm(sealedFile) // the next start has other secrets then, and with them another key
  await endsSaying("The database couldn't be opened: It is damaged, or it isn't this PC's. Open Corvessa again.")
  await writeFile(sealedFile, sealed.with(40, sealed[40]! ^ 1))
  await endsSaying(`Corvessa couldn't start: Error: ${sealedFile} can't be opened by this user on this PC`)

  await writeFile(sealedFile, sealed)
  const second = await start()
  expect(await staff(await pageOf(second))).toHaveLength(1)
  await second.stop()
  await truncate(databaseFile(), 100 * 4096)
  await endsSaying("The database couldn't be opened: It is damaged. Open Corvessa again, which mends it if it can.")
})

// Only root can mount a disk that is small enough to fill.
test.runIf(process.getuid?.() === 0)('on a full disk nothing is recorded, and nothing is lost', async () => {
  const disk = path.join(folder, 'disk')
  await mkdir(disk)
  await mkdir(userData)
  execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=16m', 'tmpfs', disk])
  try {
    await writeFile(path.join(disk, 'pharmacy.db'), '')
    await symlink(path.join(disk, 'pharmacy.db'), databaseFile())
    const fill = () => writeFile(path.join(disk, 'other'), Buffer.alloc(16_000_000)).catch(() => {})

    const program = await start()
    const page = await pageOf(program)
    await setUpOwner(page)
    await fill()
    // The database's log has room of its own left once it was copied, and that is used up first.
    let name: string | null = null
    let answer = await namePc(page, 'Till 1')
    for (let till = 2; answer.ok; till++) {
      name = `Till ${till - 1}`
      answer = await namePc(page, `Till ${till}`)
    }
    expect(answer).toEqual(refused('internal', 'Something went wrong.'))
    await program.said('database or disk is full')
    expect(await result(page, { kind: 'pcs' })).toMatchObject({ pcs: [{ name }] })
    await rm(path.join(disk, 'other'))
    expect(await namePc(page, 'Front')).toMatchObject({ ok: true })
    await program.stop()
    verifyChain(await recorded())

    await fill()
    await endsSaying("The database couldn't be opened: The disk is full. Nothing is lost: free some space on it")
  } finally {
    for (const program of running) await program.stop()
    execFileSync('umount', [disk])
  }
})

test('a new pharmacy is made up once, and nobody is signed in', async () => {
  const first = await start('--seed-demo')
  await (await first.page()).getByRole('heading', { name: 'Who’s at the counter?' }).waitFor()
  expect(first.output()).toBe('writer: added demo staff and stock\n')
  await first.stop()
  const second = await start('--seed-demo')
  expect(await staff(await pageOf(second))).toHaveLength(3)
  expect(second.output()).toBe('')
})

test('a second start brings the first forward and opens nothing', async () => {
  const first = await start()
  await pageOf(first)
  const second = await start()
  expect(await second.ended).toBe(0)
  expect([first.output(), second.output()]).toEqual(['', ''])
  expect(await staff(await pageOf(first))).toEqual([])
})

test('the printer of this PC prints what its page asks for', async () => {
  const printer = await openReceiptPrinter()
  const setup = { printer: { kind: 'network', host: '127.0.0.1', port: printer.port }, paper: '58mm', drawerPin: null }
  await mkdir(userData)
  await writeFile(path.join(userData, 'hardware.json'), JSON.stringify(setup))
  const page = await pageOf(await start())
  await setUpOwner(page)
  const hardware = (type: 'hardwareSetup' | 'testPrint') => result(page, { kind: 'hardware', request: { type } })
  expect(await hardware('hardwareSetup')).toEqual(setup)
  expect(await hardware('testPrint')).toEqual({ ok: true })
  await expect.poll(() => readEscPos(printer.jobs[0] ?? Buffer.of()).at(-1)).toEqual({ kind: 'cut' })
  await printer.switchOff()
})
