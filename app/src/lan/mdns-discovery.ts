/**
 * Each PC announces itself on the network, and hears the others. Anybody can send such packets: one counts only when the
 * pharmacy's key signed it, when its time can be right, and when it isn't an old one sent again.
 *
 * A PC whose clock is far off can still be heard. If it then can't be reached, it is ignored for longer and longer, since
 * its announcements may be old ones that a stranger kept.
 */
import { createSocket, type RemoteInfo } from 'node:dgram'
import { networkInterfaces } from 'node:os'
import multicastDns, { type MulticastDNS } from 'multicast-dns'
import { couldBeOurs, type Heard, heardIn, isGenuine, recordsOf, SERVICE } from './announcement.ts'
import { type Discovery, type DiscoveryEvents, hostFrom, Peers } from './peers.ts'
import { Replays } from './replays.ts'

const ANNOUNCE_EVERY_MS = 10_000
const ANSWER_EVERY_MS = 1_000
const FORGET_AFTER_MS = 35_000
/** How far a PC's clock may be from this PC's for its announcements to be near ones. */
const ANNOUNCE_FRESH_S = 24 * 60 * 60
const FAR_DIAL_FAILURES = 3
const IGNORE_FAR_FIRST_MS = 2 * 60_000
const IGNORE_FAR_MAX_MS = 60 * 60_000

export interface MdnsOptions {
  deviceId: string
  /** On which this PC listens. */
  port: number
  tag: string
  announceKey: Buffer
  /** In milliseconds; it never goes back. */
  now(): number
  /** This PC's clock. */
  wallClock(): number
}

/** A PC whose announcements all had a time that is far off. */
interface FarPc {
  failures: number
  strikes: number
  ignoredUntil: number
}

/** What each announcement changes, once a packet has brought it. */
export const openHearing = (options: Omit<MdnsOptions, 'port'>, events: DiscoveryEvents) => {
  const { deviceId, tag, announceKey, now, wallClock } = options
  const peers = new Peers(events)
  const replays = new Replays()
  const farPcs = new Map<string, FarPc>()

  return {
    hear: (heard: Heard, source: string): void => {
      const node = heard.deviceId
      if (node === deviceId || heard.tag !== tag || !isGenuine(announceKey, heard)) return
      const near = Math.abs(wallClock() / 1000 - heard.at) <= ANNOUNCE_FRESH_S
      if (near) farPcs.delete(node)
      else if ((farPcs.get(node)?.ignoredUntil ?? 0) > now()) return
      if (!replays.take(heard, source, near)) return
      const peer = { node, address: `ws://${hostFrom(source)}:${heard.port}` }
      if (heard.goodbye) peers.gone(peer)
      else peers.heard(peer, now())
      if (!near && peers.has(node) && !farPcs.has(node)) farPcs.set(node, { failures: 0, strikes: 0, ignoredUntil: 0 })
    },
    forgetOld: () => peers.forgetBefore(now() - FORGET_AFTER_MS),
    reached: (node: string): void => {
      replays.forget(node)
      farPcs.delete(node)
    },
    dialFailed: (node: string): void => {
      const far = farPcs.get(node)
      if (!far || ++far.failures < FAR_DIAL_FAILURES) return
      far.failures = 0
      far.ignoredUntil = now() + Math.min(IGNORE_FAR_FIRST_MS * 2 ** far.strikes++, IGNORE_FAR_MAX_MS)
      peers.dropNode(node)
    },
  }
}

/** One for each network of this PC, since the system sends through only one of them by itself. */
interface Responder {
  mdns: MulticastDNS
  /** Whether its last announcement came back to it. Once an adapter was gone for a moment, none does. */
  works: boolean
}

export const startMdnsDiscovery = (options: MdnsOptions, events: DiscoveryEvents): Discovery => {
  const { deviceId, port, tag, announceKey, now, wallClock } = options
  const hearing = openHearing(options, events)
  const responders = new Map<string, Responder>()
  let answeredAt = Number.NEGATIVE_INFINITY
  let stopped = false

  const records = (goodbye: boolean) =>
    recordsOf({ deviceId, port, at: Math.floor(wallClock() / 1000), goodbye }, tag, announceKey)

  const openResponder = (address: string): void => {
    const socket = createSocket({ type: 'udp4', reuseAddr: true })
    const mdns = multicastDns({ interface: address, bind: '0.0.0.0', socket })
    // The library unpacks whatever comes, and a stranger's packet may keep it busy for long.
    const unpack = socket.listeners('message')
    socket.removeAllListeners('message').on('message', (packet: Buffer, from: RemoteInfo) => {
      if (couldBeOurs(packet)) for (const each of unpack) each(packet, from)
    })
    const responder = { mdns, works: false }
    responders.set(address, responder)
    mdns.on('error', () => {}) // the next turn tries again
    mdns.on('response', ({ answers, additionals }, { address: source }) => {
      if (stopped) return
      for (const heard of heardIn([...answers, ...additionals])) {
        if (heard.deviceId === deviceId && source === address) responder.works = true
        hearing.hear(heard, source)
      }
    })
    mdns.on('query', ({ questions }, { address: source }) => {
      if (stopped || responders.has(source) || now() - answeredAt < ANSWER_EVERY_MS) return
      if (!questions.some(({ name }) => name === SERVICE)) return
      answeredAt = now()
      for (const { mdns: each } of responders.values()) each.respond(records(false))
    })
    mdns.query(SERVICE, 'PTR')
  }

  let addresses = new Set<string>()
  const announce = (): void => {
    try {
      addresses = ownAddresses()
    } catch {} // the system can't say just now
    for (const [address, { mdns, works }] of responders) {
      if (works && addresses.has(address)) continue
      responders.delete(address)
      mdns.destroy()
    }
    for (const address of addresses) if (!responders.has(address)) openResponder(address)
    for (const responder of responders.values()) {
      responder.works = false
      responder.mdns.respond(records(false))
    }
  }

  announce()
  const timer = setInterval(() => {
    announce()
    hearing.forgetOld()
  }, ANNOUNCE_EVERY_MS)

  return {
    reached: hearing.reached,
    dialFailed: hearing.dialFailed,
    stop: () => {
      stopped = true
      clearInterval(timer)
      for (const { mdns } of responders.values()) mdns.respond(records(true), () => mdns.destroy())
    },
  }
}

const ownAddresses = (): Set<string> => {
  const all = Object.values(networkInterfaces()).flatMap(addresses => addresses ?? [])
  return new Set(all.filter(({ family, internal }) => family === 'IPv4' && !internal).map(({ address }) => address))
}
