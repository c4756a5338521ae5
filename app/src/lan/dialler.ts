import { WebSocket } from 'ws'
import { type ChannelOptions, type Connection, HANDSHAKE_WITHIN_MS, SecureChannel, type Session } from './channel.ts'
import { attach, keepAlive, webSocketOptions, wireOf } from './connection.ts'

/** Resolves once the PC that was expected there has a session. Rejects with the reason why it has none. */
export const dialSecure = (
  address: string,
  hub: string,
  { identity, check }: Pick<ChannelOptions, 'identity' | 'check'>,
  open: (connection: Connection) => Session,
): Promise<void> =>
  new Promise((resolve, reject) => {
    const socket = new WebSocket(address, { ...webSocketOptions, handshakeTimeout: HANDSHAKE_WITHIN_MS })
    socket.on('upgrade', response => keepAlive(response.socket))
    socket.on('error', error => {
      reject(error)
      socket.terminate()
    })
    socket.on('close', () => reject(new Error('closed')))
    socket.on('open', () => {
      const options = { identity, check, hub, admit: () => true }
      const channel = new SecureChannel(wireOf(socket), options, {
        established: (_node, connection) => {
          const session = open(connection)
          resolve()
          return session
        },
        failed: reason => reject(new Error(reason)),
      })
      attach(socket, channel)
    })
  })
