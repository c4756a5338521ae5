/**
 * A new PC takes over 100,000 entries of two PCs' trading from one of them, until somebody can sign in there. The time for each
 * entry stands beside the check of its signature alone. The longest that a sale on the other PC waits for its turn meanwhile
 * stands beside the longest wait on a PC that does nothing else. The two run on threads of their own, as they would on machines
 * of their own.
 */
import { setTimeout } from 'node:timers/promises'
import { isMainThread, type MessagePort, parentPort, Worker, workerData } from 'node:worker_threads'
import { pacedLog } from '@corvessa/app/testing'
import { ed25519FrameVerifier } from '@corvessa/sync'
import {
  bring,
  keysOf,
  openPc,
  openStaffedPcs,
  openSync,
  openTill,
  type PharmacyPc,
  sell,
  stockShelves,
} from '@corvessa/testing'
import { measure } from './measure.ts'
import { watchWaits } from './waits.ts'

const ENTRIES = 100_000
const ITEMS = 200
const FRAME = 200

interface Takeover {
  entries: number
  from: string
  keys: [deviceId: string, publicKey: string][]
}

const clock = {
  now: () => Date.now(),
  after: (ms: number, then: () => void) => {
    const timer = globalThis.setTimeout(then, ms)
    return () => clearTimeout(timer)
  },
}

interface Port {
  on(event: 'message', hear: (said: unknown) => void): unknown
  postMessage(text: string): void
}

/** Opens the PC's session with the one at the other end of the port. */
const join = (pc: PharmacyPc, peer: string, keys: Takeover['keys'], port: Port): void => {
  const known = keysOf([])
  for (const key of keys) known.add(...key)
  const { node } = openSync(pc, known, { clock, store: pacedLog(pc.core.log) })
  const close = (reason: string) => {
    throw new Error(`Cut off: ${reason}.`)
  }
  const session = node.open({ send: text => port.postMessage(text), close }, { node: peer })
  port.on('message', said => void (typeof said === 'string' && session.receive(said)))
}

const heldBy = async ({ core }: PharmacyPc): Promise<number> =>
  (await core.log.heads()).reduce((entries, { sequence }) => entries + sequence, 0)

const takeOver = async (port: MessagePort, { entries, from, keys }: Takeover): Promise<void> => {
  const pc = await openPc('new')
  const began = performance.now()
  join(pc, from, keys, port)
  while ((await heldBy(pc)) < entries) await setTimeout(20)
  await pc.core.workOutKept(() => {})
  port.postMessage(performance.now() - began)
}

/** Two PCs sell side by side; few stock items make up most of the sales. */
const trade = async () => {
  const [here, there] = await openStaffedPcs('a', 'b')
  const names = Array.from({ length: ITEMS }, (_, item) => `Product ${item}`)
  const goods = await stockShelves(here, names, { quantity: 10_000 })
  await bring(here, there)
  for (const pc of [here, there]) await openTill(pc)
  // A sale is two entries: its own, and its payment's.
  for (let sale = 0; sale < ENTRIES / 4; sale++) {
    const item = goods[Math.floor(ITEMS * ((sale * 0.618) % 1) ** 3)]!
    for (const pc of [here, there]) {
      pc.clock.now += 60_000
      await sell(pc, [{ ...item, quantity: 1 }])
    }
  }
  await bring(there, here)
  return [here, there] as const
}

/** How long the check of one signature takes, in milliseconds. */
const checkSignatures = async ({ core }: PharmacyPc, keys: Takeover['keys']): Promise<number> => {
  let checked = 0
  let took = 0
  for (const [deviceId, publicKey] of keys) {
    for (let after = 0; ; after += FRAME) {
      const frame = await core.log.read(deviceId, after, FRAME)
      if (frame.length === 0) break
      const began = performance.now()
      await Promise.all(frame.map(({ hash, signature }) => ed25519FrameVerifier.verify(publicKey, hash, signature)))
      took += performance.now() - began
      checked += frame.length
    }
  }
  return took / checked
}

const compare = async (): Promise<void> => {
  const traders = await trade()
  const [here] = traders
  const keys = traders.map(({ core, key }): [string, string] => [core.device.id, key.publicKey])
  const entries = await heldBy(here)
  const { id } = (await openPc('new')).core.device

  const untroubled = watchWaits(here)
  await setTimeout(10_000)
  const usualWait = await untroubled()

  const longestWait = watchWaits(here)
  const takeover: Takeover = { entries, from: here.core.device.id, keys }
  const newPc = new Worker(new URL(import.meta.url), { workerData: takeover })
  const takenOver = new Promise<number>((resolve, reject) => {
    newPc.on('message', said => void (typeof said === 'number' && resolve(said)))
    newPc.on('error', reject)
  })
  join(here, id, keys, newPc)
  const took = await takenOver
  const waitHere = await longestWait()

  measure('takeover-an-entry', {
    value: (took * 1000) / entries,
    unit: 'us',
    raw: (await checkSignatures(here, keys)) * 1000,
  })
  measure('takeover-sale-waits-on-other-pc', { value: waitHere, unit: 'ms', raw: usualWait })
  await newPc.terminate()
}

if (isMainThread) await compare()
else if (parentPort) await takeOver(parentPort, workerData)
