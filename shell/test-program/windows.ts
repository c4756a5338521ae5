/** The shell's calls to Windows, one after another; the file named on the command line takes what came of each. */
import assert from 'node:assert/strict'
import { appendFileSync, mkdtempSync, writeFileSync } from 'node:fs'
import { readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { becomeOnlyCopy } from '../src/only-copy.ts'
import { findPaths } from '../src/paths.ts'
import { openSealer } from '../src/sealer.ts'
import {
  freeBytes,
  holdFile,
  NoSuchPrinter,
  printers,
  printRaw,
  sessionEnds,
  startDetached,
  systemFolder,
} from '../src/system.ts'

const results = process.argv[2] ?? ''
/**
 * A new folder for each run, which the cases share for the sealer's data, the held file and the
 * lock of the only copy.
 */
const folder = mkdtempSync(path.join(tmpdir(), 'windows-'))

/**
 * Each name is printed in the report. A case fails by throwing or rejecting; a text that it
 * returns is added in parentheses.
 */
const cases: Record<string, () => unknown> = {
  'the Data Protection API seals and opens a text, and refuses a changed one': () => {
    const sealer = openSealer({ packaged: true, userData: folder })
    assert.equal(sealer.available(), 'system')
    const sealed = sealer.seal('the pharmacy’s key')
    assert.equal(sealer.unseal(sealed), 'the pharmacy’s key')
    // Flips the lowest bit of the fifth byte from the end. Opening must then throw rather than
    // give back a different text.
    assert.throws(() => sealer.unseal(sealed.with(sealed.length - 5, (sealed.at(-5) ?? 0) ^ 1)), /couldn't open/)
  },
  'the folders have names': () => {
    const paths = findPaths({ name: 'Shell test', folder, packaged: false })
    assert.match(paths.userData, /\\AppData\\Roaming\\Shell test$/)
    assert.match(paths.documents, /^[A-Z]:\\.+/)
    assert.match(systemFolder(), /^C:\\windows\\system32$/i)
    return `${paths.userData}, ${paths.documents}`
  },
  'the printers are listed': async () => (await printers()).map(({ name, port }) => `${name} on ${port}`).join(', '),
  'a printer that is not there is told from one that fails': () =>
    assert.rejects(printRaw('No such printer', 'Receipt', Uint8Array.of(27, 64)), error => {
      assert(error instanceof NoSuchPrinter)
      assert.equal(error.message, 'Windows has no printer named "No such printer".')
      return true
    }),
  'a held file can be read, and nobody else can open or delete it': async () => {
    const file = path.join(folder, 'held')
    writeFileSync(file, 'installer')
    // The order carries the proof: the holder can read while others are refused, and the last
    // read, after `close`, shows that the attempt to delete left the file whole.
    const held = await holdFile(file)
    assert.equal(await held.readFile('utf8'), 'installer')
    await assert.rejects(readFile(file), { code: 'EBUSY' })
    await assert.rejects(rm(file), /EBUSY|EPERM/)
    await held.close()
    assert.equal(await readFile(file, 'utf8'), 'installer')
  },
  'the disk has room': async () => assert(((await freeBytes(folder)) ?? 0) > 1_000_000),
  'the session goes on': () => assert.equal(sessionEnds(), false),
  'a program is started on its own, and a missing one is told': async () => {
    assert((await startDetached(path.join(systemFolder(), 'cmd.exe'), { args: ['/c', 'exit'], hidden: true })) > 0)
    await assert.rejects(startDetached(path.join(folder, 'none.exe'), { args: [] }), { code: 'ENOENT' })
  },
  'a second copy hears that the first is there': async () => {
    let seconds = 0
    // The first call gets the place and keeps it. The second gets null, and its attempt runs the
    // first one's callback once, which takes `seconds` from 0 to 1.
    assert(await becomeOnlyCopy(folder, () => seconds++))
    assert.equal(await becomeOnlyCopy(folder, () => {}), null)
    assert.equal(seconds, 1)
  },
}

let passed = 0
let failed = 0
// One after another, in the order written, and a failure doesn't stop the cases that follow.
for (const [name, run] of Object.entries(cases)) {
  try {
    // A case that hasn't settled after ten seconds fails with "no answer". The timer of a finished
    // case still fires, but its rejection goes to a race that is already decided and does no harm.
    const said = await Promise.race([run(), new Promise((_, reject) => setTimeout(reject, 10_000, 'no answer'))])
    appendFileSync(results, `ok      ${name}${typeof said === 'string' ? ` (${said})` : ''}\n`)
    passed++
  } catch (error) {
    // Indents the further lines of an error, so that they stay under the name of their case.
    appendFileSync(results, `failed  ${name}\n        ${String(error).replaceAll('\n', '\n        ')}\n`)
    failed++
  }
}
appendFileSync(results, `${passed} passed, ${failed} failed\n`)
// The ten-second timers may still be running and would keep the process alive. The report is
// complete by now, as it is written synchronously.
process.exit()
