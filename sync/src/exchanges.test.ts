import {
  chanceOf,
  keysOf,
  openCloudKey,
  openPc,
  openSync,
  PHARMACY,
  type PharmacyPc,
  publishCatalogue,
  syncThroughPipe,
} from '@corvessa/testing'
import { afterEach, expect, test } from 'vitest'
import { catalogueRelay } from './catalogue-relay.ts'
import { contributionsRelay } from './contributions-relay.ts'
import { ed25519Verifier } from './ed25519.ts'
import { CAPABILITIES, encodeMessage, type SyncMessage } from './protocol.ts'
import { type CloudHeld, type ContributionPage, contributionPageText } from './statements.ts'
import type { SyncNodeOptions } from './sync-node.ts'

const cloud = openCloudKey()
const publicKey = cloud.publicKey.export({ format: 'der', type: 'spki' }).toString('base64')
const timeKeys = () => [{ kid: cloud.kid, publicKey }]

const opened: PharmacyPc[] = []
afterEach(async () => {
  for (const pc of opened.splice(0)) await pc.close()
})

const open = async (name: string, more: Partial<SyncNodeOptions> = {}) => {
  const pc = await openPc(name)
  opened.push(pc)
  const catalogue = catalogueRelay(pc.core.catalogueCopies, { country: 'GH', timeKeys, verifier: ed25519Verifier })
  const business = PHARMACY.businessId
  const contributions = contributionsRelay(pc.core.contributionPages, { business, timeKeys, verifier: ed25519Verifier })
  return { pc, catalogue, contributions, ...openSync(pc, keysOf([pc]), { catalogue, contributions, ...more }) }
}

const publish = (serial: number) => publishCatalogue(cloud, serial)

const pageOf = (after: number, items: number, since = 1): ContributionPage => {
  const links = Array.from({ length: items }, (_, at) => ({ kind: 'somethingNew', at: `${after + at}` }))
  const numbering = { business: PHARMACY.businessId, epoch: `e${since}`, since }
  const unsigned = { ...numbering, after, items: links, t: 1, kid: cloud.kid }
  return { ...unsigned, sig: cloud.signed(contributionPageText(unsigned)) }
}

test('what one PC has from the cloud spreads from PC to PC', async () => {
  const [a, b, c] = [await open('a'), await open('b'), await open('c')]
  const { manifest, texts } = publish(50)
  for (const [index, text] of texts.entries()) await a.catalogue.took(manifest, index, text)
  for (const page of [pageOf(0, 2), pageOf(2, 3), pageOf(5, 1)]) await a.contributions.took(page)
  const chance = chanceOf(3)
  await syncThroughPipe([a, b], chance, 2)
  await syncThroughPipe([c, b], chance, 2)
  expect(await c.catalogue.held()).toEqual(manifest)
  expect(await c.contributions.held()).toEqual({ held: 6, epoch: 'e1', since: 1, last: '5' })
})

/** A PC in sessions with peers that say what the test says. */
const openAmong = async (names: readonly string[], more?: Partial<SyncNodeOptions>) => {
  const here = await open('a', more)
  const peers = await Promise.all(
    names.map(async name => {
      const sent: SyncMessage[] = []
      const session = here.node.open(
        { send: text => void sent.push(JSON.parse(text)), close: () => {} },
        { node: name },
      )
      const say = async (message: SyncMessage) => {
        await session.receive(encodeMessage(message))
        await here.node.idle()
      }
      const { pharmacyId } = PHARMACY
      const hello = { protocol: 10, protocols: [10, 11] as [number, number], pharmacyId, node: name, heads: [] }
      await say({ kind: 'hello', ...hello, capabilities: [...CAPABILITIES] })
      /** What it was sent of these kinds since this was last asked. */
      const heard = (kind: SyncMessage['kind']) => sent.splice(0).filter(message => message.kind === kind)
      heard('hello')
      return { say, heard, session }
    }),
  )
  return { ...here, peers }
}

test('the newest copy is fetched from whoever gives what the cloud signed, and loaded once whole', async () => {
  const { peers, timers, node, catalogue } = await openAmong(['liar', 'slow', 'good'])
  const [liar, slow, good] = peers as [(typeof peers)[0], (typeof peers)[0], (typeof peers)[0]]
  const newest = publish(9 + 50)
  const older = publish(7 + 50)
  const ask = (index: number, serial = 59) => ({ kind: 'catalogueAsk', serial, index })
  const part = (index: number, text?: string, serial = 59): SyncMessage => ({
    kind: 'cataloguePart',
    serial,
    index,
    ...(text !== undefined && { text }),
  })
  await good.say({ kind: 'catalogue', manifest: { ...newest.manifest, serial: 99 } })
  expect(good.heard('catalogueAsk')).toEqual([])
  await good.say({ kind: 'catalogue', manifest: older.manifest })
  expect(good.heard('catalogueAsk')).toEqual([ask(0, 57)])

  // A newer one takes its place, but its first part isn't what was signed.
  await liar.say({ kind: 'catalogue', manifest: newest.manifest })
  expect(liar.heard('catalogueAsk')).toEqual([ask(0)])
  await slow.say({ kind: 'catalogue', manifest: newest.manifest })
  await liar.say(part(0, 'x'))
  expect(slow.heard('catalogueAsk')).toEqual([ask(0)])

  // No answer for a minute: the older copy is better than none.
  timers.pass(60_000)
  await node.idle()
  expect(good.heard('catalogueAsk')).toEqual([ask(0, 57)])
  // It has no more to give within this minute.
  await good.say(part(0, undefined, 57))
  expect(good.heard('catalogueAsk')).toEqual([])
  timers.pass(60_000)
  await node.idle()
  expect(good.heard('catalogueAsk')).toEqual([ask(0, 57)])

  for (const [index, text] of older.texts.entries()) await good.say(part(index, text, 57))
  expect(good.heard('catalogueAsk')).toEqual([ask(1, 57), ask(2, 57)])
  expect(await catalogue.held()).toEqual(older.manifest)
  expect(liar.heard('catalogue')).toEqual([{ kind: 'catalogue', manifest: older.manifest }])

  const asked = async () => {
    await liar.say(ask(2, 57) as SyncMessage)
    return liar.heard('cataloguePart')[0]
  }
  for (let times = 0; times < 60; times++) expect(await asked()).toEqual(part(2, older.texts[2], 57))
  expect(await asked()).toEqual(part(2, undefined, 57))
})

test("the cloud's word goes on to the others when it is newer", async () => {
  const word = (t: number): CloudHeld => ({
    pharmacyId: PHARMACY.pharmacyId,
    heads: [],
    t,
    kid: cloud.kid,
    sig: cloud.signed(`${t}`),
  })
  let latest = word(5)
  const cloudHeld: SyncNodeOptions['cloudHeld'] = {
    latest: () => latest,
    heard: held => {
      if (held.t <= latest.t) return false
      latest = held
      return true
    },
  }
  const { peers } = await openAmong(['teller', 'other'], { cloudHeld })
  const [teller, other] = peers as [(typeof peers)[0], (typeof peers)[0]]
  for (const t of [4, 6, 6]) await teller.say({ kind: 'cloudHeld', held: word(t) })
  await teller.say({ kind: 'cloudHeld', held: { ...word(9), pharmacyId: 'another' } })
  expect(other.heard('cloudHeld')).toEqual([{ kind: 'cloudHeld', held: word(6) }])
  expect(teller.heard('cloudHeld')).toEqual([])
})

test('a page of contributions is taken where it goes on from what is held, and answered otherwise', async () => {
  const { peers, timers, node } = await openAmong(['peer'])
  const [{ say, heard }] = peers as [(typeof peers)[0]]
  const page = (after: number, items: number, since = 1): SyncMessage => ({
    kind: 'contributions',
    page: pageOf(after, items, since),
  })
  const count = (held: number, since: number | null, last: string | null) => [
    { kind: 'contributionsHeld', held, epoch: since === null ? null : `e${since}`, since, last },
  ]
  const answerTo = async (message: SyncMessage) => {
    await say(message)
    return heard('contributionsHeld')
  }
  expect(await answerTo(page(2, 1))).toEqual(count(0, null, null))
  expect(await answerTo(page(0, 2, 5))).toEqual(count(2, 5, '1'))
  expect(await answerTo(page(0, 2, 5))).toEqual([])
  expect(await answerTo(page(3, 1, 5))).toEqual(count(2, 5, '1'))
  expect(await answerTo(page(0, 9, 4))).toEqual(count(2, 5, '1'))
  const forged = { ...pageOf(2, 1, 5), items: [{ at: 'x' }] }
  expect(await answerTo({ kind: 'contributions', page: forged })).toEqual([])
  timers.pass(60_000)
  await node.idle()
  expect(heard('contributionsHeld')).toEqual(count(2, 5, '1'))

  // It holds another numbering, which is older.
  await say({ kind: 'contributionsHeld', held: 40, epoch: 'e4', since: 4, last: null })
  expect(heard('contributions')).toEqual([page(0, 2, 5)])
})
