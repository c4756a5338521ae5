/** Looking for an update at a feed on this machine, and what it takes to pass. */
import { execFileSync } from 'node:child_process'
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { gzipSync } from 'node:zlib'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openReleaseFeed, openReleaseKey, type ReleaseFeed } from '../../../test/release-feed.ts'
import { installChecked } from './installer-check.ts'
import { checkAndDownload, fileFor } from './update-check.ts'
import { openUpdater, type UpdateFile } from './updater.ts'

let feed: ReleaseFeed
/**
 * The parent of the download folder, which shows whether that folder was made at all.
 */
let above: string
let folder: string

beforeEach(async () => {
  feed = await openReleaseFeed()
  above = await mkdtemp(path.join(tmpdir(), 'updates-'))
  // This one isn't made here: the updater has to make it, and some refusals must come before it
  // does.
  folder = path.join(above, 'cache')
})
afterEach(async () => {
  await feed.close()
  await rm(above, { recursive: true, force: true })
})

const installer = Buffer.from('the new program')
const trust = () => ({ keys: [feed.key.publicKey], channel: 'latest', running: '1.4.0' })
/**
 * With null for the free room a download isn't held back by it. Tests of a full disk pass a number
 * of bytes.
 */
const openOwnUpdater = (free = async (): Promise<number | null> => null) =>
  openUpdater({ feedUrl: `${feed.url}/api/devices/update/`, folder, running: '1.4.0', free })
const look = (updater = openOwnUpdater()) =>
  checkAndDownload(updater, async () => ({ authorization: 'proof' }), trust())
const downloads = () => feed.asked.filter(({ path: asked }) => asked.endsWith('.exe'))
/**
 * Before the first download there may be no folder, which counts as empty.
 */
const stored = () => readdir(folder, { recursive: true }).catch(() => [])

test('an update is downloaded once, and checked again before it starts', async () => {
  await mkdir(folder)
  await writeFile(path.join(folder, 'Corvessa Setup 1.3.0.exe'), 'of an update before')
  const { sha512, signature } = feed.offer('1.5.0', installer)
  const file = path.join(folder, 'Corvessa Setup 1.5.0.exe')
  const update = { version: '1.5.0', file, sha512, signature }
  // The second look finds the file of the first and checks it again instead of fetching it.
  for (let time = 0; time < 2; time++) expect(await look()).toEqual({ outcome: 'ready', update })
  expect(await readFile(file)).toEqual(installer)
  expect(await stored()).toEqual(['Corvessa Setup 1.5.0.exe'])
  expect(downloads()).toHaveLength(1)
  // The proof is meant for the check of the feed, and must not go along with the request for the
  // installer.
  expect(downloads()[0]?.headers).not.toHaveProperty('authorization')

  const started: string[] = []
  // push returns the new length, so this notes the file and answers true.
  const start = async (started_: string) => started.push(started_) > 0
  expect(await installChecked(update, trust(), start)).toBe('started')
  expect(await installChecked(update, trust(), async () => false)).toBe('notStarted')
  // An installer that changed after its download is caught at the start and removed: the folder is
  // empty at the end, and another try is refused as held.
  await writeFile(file, 'something else')
  expect(await installChecked(update, trust(), start)).toEqual({ refused: 'sha512' })
  expect(await installChecked(update, trust(), start)).toEqual({ refused: 'held' })
  expect(started).toEqual([file])
  expect(await stored()).toEqual([])
})

/**
 * Gives a real signature by the trusted key, but for a record that differs from the offer in the
 * given fields.
 */
const signedFor = (changes: object): Partial<UpdateFile> => {
  const { sha512 } = feed.offer('1.5.0', installer)
  return {
    signature: feed.key.signed({ version: '1.5.0', channel: 'latest', sha512, size: installer.length, ...changes }),
  }
}

// The changes are functions because the table is built before beforeEach has opened a feed. In the
// last three urls %5C, %2F and %3A stand for backslash, slash and colon; on Windows a colon after
// a file name leads to another stream of that file.
test.each<[string, string, () => Partial<UpdateFile>]>([
  ['another digest', 'sha512', () => ({ sha512: 'A'.repeat(86).concat('==') })],
  ['no signature', 'signature', () => ({ signature: undefined })],
  ['a signature for another version', 'signature', () => signedFor({ version: '1.6.0' })],
  ['a signature for another size', 'signature', () => signedFor({ size: 1 })],
  ['a signature of somebody else', 'signature', () => ({ signature: openReleaseKey().signed({} as never) })],
  ['a need for an administrator', 'adminRights', () => ({ isAdminRightsRequired: true })],
  ['a name that leads elsewhere', 'noInstaller', () => ({ url: '..%5C..%5Cevil.exe' })],
  ['a name with folders', 'noInstaller', () => ({ url: '..%2F..%2Fevil.exe%5C' })],
  ['a name that is another file’s stream', 'noInstaller', () => ({ url: 'Corvessa.exe%3Aevil.exe' })],
])('with %s it is refused: %s', async (_, reason, changes) => {
  feed.offer('1.5.0', installer, changes())
  expect(await look()).toEqual({ outcome: 'refused', version: '1.5.0', reason })
  expect(await stored()).toEqual([])
  // These two reasons are found before anything is written, so even the folder is missing. For the
  // others the installer had to be downloaded first, and was then discarded.
  expect(await readdir(above)).toEqual(reason === 'adminRights' || reason === 'noInstaller' ? [] : ['cache'])
})

test('no download takes the place of an installer that is about to start', async () => {
  const { url } = feed.offer('1.5.0', installer)
  let installing = false
  const updater = openUpdater({
    feedUrl: `${feed.url}/api/devices/update/`,
    folder,
    running: '1.4.0',
    installing: () => installing,
  })
  await look(updater)
  installing = true
  // The same url gives the same file name, so this download would overwrite the installer of 1.5.0
  // if installing() weren't asked.
  feed.offer('1.6.0', Buffer.from('not ours'), { url })
  await expect(look(updater)).rejects.toMatchObject({ code: 'INSTALLING' })
  expect(await readFile(path.join(folder, 'Corvessa Setup 1.5.0.exe'))).toEqual(installer)
  expect(await stored()).toHaveLength(1)
})

test('what is older, or runs already, is no update', async () => {
  // The running version itself, a lower one, and a prerelease, which ranks below its release
  // 1.4.0.
  for (const version of ['1.4.0', '1.3.9', '1.4.0-rc.1']) {
    feed.offer(version, installer)
    expect(await look()).toEqual({ outcome: 'none' })
  }
  expect(downloads()).toEqual([])
})

test('a check that breaks off leaves nothing behind', async () => {
  const { url } = feed.offer('1.5.0', installer)
  feed.answer(url, response => {
    // Promises 1000 bytes, sends 15 and cuts the connection.
    response.writeHead(200, { 'content-length': 1000 }).write(installer, () => response.destroy())
  })
  await expect(look()).rejects.toThrow()
  feed.answer(url, response => response.writeHead(503).end())
  await expect(look()).rejects.toMatchObject({ code: 'HTTP_503' })
  feed.offer('1.5.0', installer)
  // Room for exactly the installer is too little: some has to stay free beyond it.
  await expect(look(openOwnUpdater(async () => installer.length))).rejects.toMatchObject({ code: 'ENOSPC' })
  expect(await stored()).toEqual([])
  feed.answer('latest.json', response => response.end('{"version":"1.5.0"}'))
  await expect(look()).rejects.toMatchObject({ code: 'BAD_FEED' })
})

test('a download that says no length, or stands still, leaves the room for selling', async () => {
  const { url } = feed.offer('1.5.0', installer)
  const part = Buffer.alloc(1_000_000)
  // Without a content-length the size can't be checked beforehand. Each part is followed by the
  // next once it is written, so the answer doesn't end until the other side breaks off.
  feed.answer(url, response => {
    const more = () => void response.write(part, error => error ?? more())
    more()
  })
  // Each question about the room finds 20 MB less, 280 MB at first, as if the disk were filling up
  // during the download.
  let free = 300_000_000
  const filling = openOwnUpdater(async () => {
    free -= 20_000_000
    return free
  })
  await expect(look(filling)).rejects.toMatchObject({ code: 'ENOSPC' })
  expect(await stored()).toEqual([])

  // Sends the installer but never ends the answer, so the updater is left waiting.
  feed.answer(url, response => response.write(installer))
  // Only the timeouts are faked, so that network and disk go on for real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  // The expectation is attached before the time moves on, or the rejection would come with nobody
  // to handle it.
  const outcome = expect(look()).rejects.toMatchObject({ code: 'ETIMEDOUT' })
  // The stored file shows that the download has begun, so it is the standstill that runs out of
  // time.
  await vi.waitFor(async () => expect(await stored()).toHaveLength(1))
  await vi.advanceTimersByTimeAsync(60_000)
  vi.useRealTimers()
  await outcome
  expect(await stored()).toEqual([])
})

test('a feed that unpacks to more than any release is none', async () => {
  // Spaces pack very small, so the true size shows only while unpacking.
  const packed = gzipSync(Buffer.alloc(50_000_000, ' '))
  feed.answer('latest.json', response => response.setHeader('content-encoding', 'gzip').end(packed))
  await expect(look()).rejects.toMatchObject({ code: 'BAD_FEED' })
})

// Only root can mount a disk that is small enough to fill.
test.runIf(process.getuid?.() === 0)('a download that fills the disk gives the room back', async () => {
  await mkdir(folder)
  // A disk of 1 MB for an installer of 2 MB. The updater gets no figure for the free room, so the
  // error comes from the writing itself.
  execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=1m', 'tmpfs', folder])
  try {
    const { url } = feed.offer('1.5.0', installer)
    feed.answer(url, response => response.end(Buffer.alloc(2_000_000)))
    await expect(look()).rejects.toMatchObject({ code: 'ENOSPC' })
    expect(await stored()).toEqual([])
  } finally {
    // A mounted folder can't be removed, so the mount has to go before afterEach clears up.
    execFileSync('umount', [folder])
  }
})

test('a downloaded file is described by the entry of its name, or by the only one', () => {
  // The percent-encoding of the last url is broken, and the search has to get past it without
  // throwing.
  const files = ['https://files.example/a/Other.exe', 'b/Corvessa%20Setup.exe', '%E0%A4%A'].map(url => ({
    url,
    sha512: '',
  }))
  expect(fileFor('/cache/corvessa setup.exe', files)).toBe(files[1])
  expect(fileFor('/cache/third.exe', files)).toBeNull()
  // A single entry describes the file even under another name. Among the three above, the name has
  // to fit.
  expect(fileFor('/cache/third.exe', files.slice(0, 1))).toBe(files[0])
})
