/**
 * How a PC says on the network that it can be reached: three mDNS records, signed with a key of its pharmacy. Its address
 * is the one that they come from.
 */
import { createHmac, timingSafeEqual } from 'node:crypto'
import type { ResponsePacket } from 'multicast-dns'
import { ANNOUNCE_LABEL } from './secrets.ts'

export type DnsRecord = ResponsePacket['answers'][number]

export const SERVICE = '_corvessa._tcp.local'
const TTL_S = 30

/** The form of a device id that is listened to. */
export const DEVICE_ID = /^[A-Za-z0-9-]{1,64}$/

export interface Announcement {
  deviceId: string
  port: number
  /** In seconds since 1970, by that PC's clock. */
  at: number
  /** The PC can no longer be reached there. */
  goodbye: boolean
}

export interface Heard extends Announcement {
  tag: string
  mac: string
}

const announcementMac = (announceKey: Buffer, { deviceId, port, at, goodbye }: Announcement): string =>
  createHmac('sha256', announceKey)
    .update([ANNOUNCE_LABEL, deviceId, port, at, goodbye ? 'bye' : 'hi'].join('|'))
    .digest('hex')
    .slice(0, 32)

export const isGenuine = (announceKey: Buffer, heard: Heard): boolean =>
  timingSafeEqual(Buffer.from(heard.mac), Buffer.from(announcementMac(announceKey, heard)))

export const recordsOf = (announcement: Announcement, tag: string, announceKey: Buffer): DnsRecord[] => {
  const { deviceId, port, at, goodbye } = announcement
  const name = `${deviceId}.${SERVICE}`
  const ttl = goodbye ? 0 : TTL_S
  const texts = ['v=1', `t=${tag}`, `s=${at}`, `m=${announcementMac(announceKey, announcement)}`]
  return [
    { type: 'PTR', name: SERVICE, ttl, data: name },
    { type: 'SRV', name, ttl, data: { priority: 0, weight: 0, port, target: `${deviceId}.local` } },
    { type: 'TXT', name, ttl, data: texts },
  ]
}

/** A question for the service, or an announcement: with the longest device id that has 479 bytes. */
const LONGEST_PACKET = 512
const MOST_RECORDS = 3

/** The service's name as it stands in a packet: each of its parts behind its length. */
const SERVICE_IN_PACKET = SERVICE.split('.')
  .map(part => String.fromCharCode(part.length) + part)
  .join('')

/** Tells by little more than its size whether a packet is worth unpacking. */
export const couldBeOurs = (packet: Buffer): boolean =>
  packet.length <= LONGEST_PACKET &&
  packet.includes(SERVICE_IN_PACKET) &&
  // The numbers of its questions, answers, authorities and additional records.
  [4, 6, 8, 10].reduce((sum, at) => sum + packet.readUInt16BE(at), 0) <= MOST_RECORDS

interface Instance {
  goodbye?: boolean
  port?: number
  texts?: string[]
}

/**
 * The signed announcements among the records of a packet, whoever signed them. A stranger's may hold thousands: each record
 * is looked at once.
 */
export const heardIn = (records: readonly DnsRecord[]): Heard[] => {
  const instances = new Map<string, Instance>()
  const named = (name: string): Instance => {
    const instance = instances.get(name) ?? {}
    instances.set(name, instance)
    return instance
  }
  for (const record of records) {
    if (record.type === 'PTR' && record.name === SERVICE) named(record.data).goodbye ??= record.ttl === 0
    else if (record.type === 'SRV') named(record.name).port ??= record.data.port
    else if (record.type === 'TXT') named(record.name).texts ??= [record.data].flat().map(String)
  }
  return [...instances].flatMap(([name, { goodbye, port, texts }]) => {
    if (!name.endsWith(`.${SERVICE}`) || goodbye === undefined || !port || !texts) return []
    const deviceId = name.slice(0, -SERVICE.length - 1)
    const value = (letter: string) => texts.find(text => text.startsWith(`${letter}=`))?.slice(2) ?? ''
    const [tag, at, mac] = [value('t'), value('s'), value('m')]
    if (!DEVICE_ID.test(deviceId) || !tag || !/^\d{1,15}$/.test(at) || !/^[0-9a-f]{32}$/.test(mac)) return []
    return [{ deviceId, port, tag, at: Number(at), mac, goodbye }]
  })
}
