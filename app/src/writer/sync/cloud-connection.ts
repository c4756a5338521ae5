/** One WebSocket to the cloud's sync, and the messages on it. */
import { randomBytes } from 'node:crypto'
import { learnSystemRoots, MAX_WIRE_FRAME_BYTES, SYNC_PATH, SyncClient, type SyncClientOptions } from '@corvessa/cloud'
import { ed25519Verifier } from '@corvessa/sync'
import { type RawData, WebSocket } from 'ws'

/** For the WebSocket's handshake, and once more for the time until both sides have proved themselves. */
export const OPEN_WITHIN_MS = 15_000

export type CloudPeer = Pick<SyncClientOptions, 'deviceId' | 'pharmacyId' | 'node' | 'sign' | 'timeKeys'> & {
  /** The cloud service's address. */
  cloudUrl: string
}

export interface ConnectionEvents extends Pick<SyncClientOptions, 'onOpen' | 'onTime'> {
  /** Called for each message, once the other side has proved to be the cloud. */
  onHeard(): void
  /** The cloud closed it, and will close the next one too. */
  onRefused?(): void
  onClosed(): void
}

export interface CloudConnection {
  askTime(): void
  close(): void
}

/** Throws when the address is none at which the cloud may be called. */
export const connectToCloud = (
  { cloudUrl, ...peer }: CloudPeer,
  { onHeard, onRefused, onClosed, ...events }: ConnectionEvents,
): CloudConnection => {
  const socket = new WebSocket(syncUrlOf(cloudUrl), {
    maxPayload: MAX_WIRE_FRAME_BYTES,
    perMessageDeflate: false,
    handshakeTimeout: OPEN_WITHIN_MS,
  })
  const client = new SyncClient(
    {
      send: frame => {
        if (socket.readyState === socket.OPEN) socket.send(frame)
      },
      end: () => socket.terminate(),
      pause: () => socket.pause(),
      resume: () => socket.resume(),
    },
    {
      ...peer,
      ...events,
      verifier: ed25519Verifier,
      nonce: () => randomBytes(32).toString('base64url'),
      rawNow: Date.now,
    },
  )
  socket.on('message', (data, isBinary) => {
    if (isBinary) client.close()
    else client.received(textOf(data))
    if (client.isOpen) onHeard()
  })
  socket.on('error', error => {
    learnSystemRoots(error) // for the next try
    socket.terminate()
  })
  socket.on('close', () => {
    client.close()
    if (client.ended?.by === 'cloud') onRefused?.()
    onClosed()
  })
  return client
}

const OWN_HOSTS = ['localhost', '127.0.0.1', '[::1]']

/** The address of the cloud's sync; a path or a query in `cloudUrl` is dropped. */
export const syncUrlOf = (cloudUrl: string): string => {
  const { protocol, hostname, host } = new URL(cloudUrl)
  if (protocol === 'https:') return `wss://${host}${SYNC_PATH}`
  if (protocol === 'http:' && OWN_HOSTS.includes(hostname)) return `ws://${host}${SYNC_PATH}`
  throw new Error('The cloud is reached over TLS only.')
}

const textOf = (data: RawData): string =>
  (Array.isArray(data) ? Buffer.concat(data) : Buffer.isBuffer(data) ? data : Buffer.from(data)).toString()
