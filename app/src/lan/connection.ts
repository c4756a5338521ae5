/** A WebSocket between two PCs, and the secure channel on it. */
import type { Socket } from 'node:net'
import type { WebSocket } from 'ws'
import type { SecureChannel, Wire } from './channel.ts'

/** A full fragment in base64 is shorter. */
const MAX_FRAME_BYTES = 16 * 1024
/** Frames of a connection that wait to be taken: reading stops at the one, and goes on at the other. */
const PAUSE_AT = 16
const RESUME_AT = 4
/** Nothing is heard of a cable that was pulled: only this tells that the other PC has gone. */
const KEEP_ALIVE_MS = 10_000

/** What a PC was sent and hasn't taken. It is a few frames of records, unless it goes on asking and never reads. */
const MAX_UNREAD_BYTES = 128 * 1024 * 1024

export const webSocketOptions = { maxPayload: MAX_FRAME_BYTES, perMessageDeflate: false }

export const keepAlive = (socket: Socket): void => void socket.setKeepAlive(true, KEEP_ALIVE_MS)

export const wireOf = (socket: WebSocket): Wire => ({
  send: frame => {
    if (socket.readyState !== socket.OPEN) return
    if (socket.bufferedAmount > MAX_UNREAD_BYTES) socket.terminate()
    else socket.send(frame)
  },
  close: reason => socket.close(1000, reason.slice(0, 100)),
  abort: () => socket.terminate(),
})

export const attach = (socket: WebSocket, channel: SecureChannel): void => {
  let waiting = 0
  socket.on('message', (frame, isBinary) => {
    if (isBinary) return socket.terminate()
    waiting++
    if (waiting === PAUSE_AT) socket.pause()
    void channel.receive(frame.toString()).then(() => {
      waiting--
      if (waiting <= RESUME_AT && socket.isPaused) socket.resume()
    })
  })
  socket.on('close', () => channel.closed())
  socket.on('error', () => socket.terminate())
}
