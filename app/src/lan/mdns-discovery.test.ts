import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import multicastDns, { type MulticastDNS } from 'multicast-dns'
import { expect, test } from 'vitest'
import { secrets } from '../../test/lan-pcs.ts'
import { couldBeOurs, heardIn, recordsOf, SERVICE } from './announcement.ts'
import { openHearing } from './mdns-discovery.ts'

const announceKey = Buffer.from(secrets.announceKey, 'hex')
const MINUTE = 60_000
const DAY_S = 24 * 60 * 60

/** A PC that hears what others announce, its clock standing at 1 000 000 seconds. */
const openPc = ({
  accept = () => true,
  proven = () => false,
}: {
  accept?(node: string): boolean
  proven?(): boolean
} = {}) => {
  const said: string[] = []
  const time = { now: 0 }
  const hearing = openHearing(
    { deviceId: 'own', tag: secrets.tag, announceKey, now: () => time.now, wallClock: () => 1_000_000_000 + time.now },
    {
      found: ({ node, address }) => void said.push(`found ${node} ${address.slice(5)}`),
      lost: ({ node, address }) => void said.push(`lost ${node} ${address.slice(5)}`),
      accept,
      proven,
    },
  )
  const hear = (changes: Partial<Parameters<typeof recordsOf>[0]>, source = '10.0.0.1', records = recordsOf) => {
    const announcement = { deviceId: 'a', port: 1, at: 1_000_000, goodbye: false, ...changes }
    for (const heard of heardIn(records(announcement, secrets.tag, announceKey))) hearing.hear(heard, source)
    return said.splice(0)
  }
  return { ...hearing, hear, said, time }
}

test('only what the pharmacy’s other PCs announce is heard, unchanged', () => {
  const { hear } = openPc()
  expect(hear({ deviceId: 'own' })).toEqual([])
  expect(hear({}, '10.0.0.1', (said, _tag, key) => recordsOf(said, 'another pharmacy', key))).toEqual([])
  expect(hear({}, '10.0.0.1', (said, tag) => recordsOf(said, tag, Buffer.alloc(32)))).toEqual([])
  const portChanged: typeof recordsOf = (...said) =>
    recordsOf(...said).map(record =>
      record.type === 'SRV' ? { ...record, data: { ...record.data, port: 2 } } : record,
    )
  expect(hear({}, '10.0.0.1', portChanged)).toEqual([])
  const nowGoodbye: typeof recordsOf = (...said) => recordsOf(...said).map(record => ({ ...record, ttl: 0 }))
  expect(hear({})).toEqual(['found a 10.0.0.1:1'])
  expect(hear({}, '10.0.0.1', nowGoodbye)).toEqual([])
  expect(hear({ goodbye: true }, '10.0.0.9')).toEqual([])
  expect(hear({ goodbye: true })).toEqual(['lost a 10.0.0.1:1'])
  expect(hear({ deviceId: 'not/an/id' })).toEqual([])
})

test('an announcement sent again counts from few addresses, and not once it is old', () => {
  const { hear, reached } = openPc()
  expect(hear({}, '10.0.0.1')).toHaveLength(1)
  expect(hear({}, '10.0.0.2')).toHaveLength(1)
  expect(hear({}, '10.0.0.3')).toEqual([])
  expect(hear({ at: 1_000_061 }, '10.0.0.3')).toHaveLength(1)
  expect(hear({}, '10.0.0.4')).toEqual([])
  reached('a') // its clock may have been put right
  expect(hear({}, '10.0.0.4')).toHaveLength(1)
})

test('a PC whose clock is days off is heard, and ignored for longer and longer when it can’t be reached', () => {
  const { hear, dialFailed, time, said } = openPc()
  let at = 1_000_000 + 2 * DAY_S
  expect(hear({ at })).toEqual(['found a 10.0.0.1:1'])
  expect(hear({ at }, '10.0.0.2')).toEqual([]) // its times must grow
  for (const minutes of [2, 4, 8, 16, 32, 60, 60]) {
    for (let dial = 1; dial <= 3; dial++) dialFailed('a')
    expect(said.splice(0)).toEqual(['lost a 10.0.0.1:1'])
    time.now += minutes * MINUTE - 1
    expect(hear({ at: ++at })).toEqual([])
    time.now++
    expect(hear({ at: ++at })).toEqual(['found a 10.0.0.1:1'])
  }
  for (let dial = 1; dial <= 3; dial++) dialFailed('a')
  said.splice(0)
  const near = 1_000_000 + time.now / 1000
  expect(hear({ at: near })).toEqual(['found a 10.0.0.1:1'])
  for (let dial = 1; dial <= 3; dial++) dialFailed('a')
  expect(said).toEqual([])
})

test('what is held of the PCs that were heard stays small', () => {
  const { hear, forgetOld, time, said } = openPc({ accept: node => node !== 'retired' })
  expect(hear({ deviceId: 'retired' })).toEqual([])
  for (const host of [1, 2, 3, 4]) hear({ at: 1_000_000 + host }, `10.0.0.${host}`)
  expect(hear({ at: 1_000_005 }, '10.0.0.1')).toEqual([])
  expect(hear({ at: 1_000_006 }, '10.0.0.5')).toEqual(['found a 10.0.0.5:1', 'lost a 10.0.0.2:1'])
  expect(hear({ at: 1_000_007, port: 2 }, '10.0.0.5')).toEqual(['found a 10.0.0.5:2', 'lost a 10.0.0.5:1'])
  for (let number = 2; number <= 64; number++) expect(hear({ deviceId: `pc-${number}` })).toHaveLength(1)
  expect(hear({ deviceId: 'pc-65' })).toEqual([])
  time.now += 35_001
  expect(hear({ at: 1_000_035 }, '10.0.0.5')).toEqual(['found a 10.0.0.5:1', 'lost a 10.0.0.5:2'])
  forgetOld()
  expect(said).toHaveLength(3 + 63)

  const reachable = openPc({ proven: () => true })
  for (const host of [1, 2, 3, 4]) reachable.hear({ at: 1_000_000 + host }, `10.0.0.${host}`)
  expect(reachable.hear({ at: 1_000_005 }, '10.0.0.5')).toEqual([])
})

const LONGEST = { deviceId: 'a'.repeat(64), port: 65_535, at: 99_999_999_999, goodbye: false }
const longest = recordsOf(LONGEST, secrets.tag, announceKey)

test.each<[says: string, send: (mdns: MulticastDNS) => void, unpacked: boolean]>([
  ['the longest announcement', mdns => mdns.respond(longest), true],
  ['a question for the service', mdns => mdns.query(SERVICE, 'PTR'), true],
  ['a question for a printer', mdns => mdns.query('_ipp._tcp.local', 'PTR'), false],
  ['more records than an announcement has', mdns => mdns.respond([...longest, longest[0]!]), false],
])('of what comes over the network, %s is unpacked or not', async (_, send, unpacked) => {
  const socket = createSocket('udp4').bind(0, '127.0.0.1')
  await once(socket, 'listening')
  const mdns = multicastDns({ ip: '127.0.0.1', port: socket.address().port, bind: false, multicast: false })
  const coming = once(socket, 'message')
  send(mdns)
  const [packet] = await coming
  expect(couldBeOurs(packet)).toBe(unpacked)
  mdns.destroy()
  socket.close()
})

test('a packet full of records keeps the LAN process for a moment only', () => {
  const named = { type: 'PTR', name: SERVICE, data: `x.${SERVICE}` } as const
  const { user } = process.cpuUsage() // however long this machine lets it wait
  expect(heardIn(Array(30_000).fill(named))).toEqual([])
  expect(process.cpuUsage().user - user).toBeLessThan(1_000_000)
})
