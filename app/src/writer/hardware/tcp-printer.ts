/** A receipt printer on the network. */
import { connect } from 'node:net'
import { type HardwarePorts, PrinterUnreachable } from './hardware-ports.ts'

/** What a printer that is off, unplugged or at another address answers with. */
const UNREACHABLE = new Set([
  ...['ECONNREFUSED', 'ECONNRESET', 'EHOSTUNREACH', 'ENETUNREACH', 'EHOSTDOWN'],
  ...['ETIMEDOUT', 'ENOTFOUND', 'EAI_AGAIN'],
])

export const tcpPrinter = ({ timeoutMs = 5_000 } = {}): HardwarePorts['network'] => {
  let hungUp: Promise<void> = Promise.resolve()

  return {
    /**
     * Resolves once everything is on its way. The connection stays until the printer has taken it all and closes, and the
     * next job waits for that. What the printer says is read and dropped: whoever hangs up on unread words takes back
     * what the printer hasn't read either, the end of the receipt.
     */
    send: async (host, port, bytes) => {
      const before = hungUp
      const closed = Promise.withResolvers<void>()
      hungUp = closed.promise
      await before

      const socket = connect({ host: host.replace(/^\[(.*)\]$/, '$1'), port })
      let patience: NodeJS.Timeout | undefined
      socket.once('close', () => {
        clearTimeout(patience)
        closed.resolve()
      })
      await new Promise<void>((resolve, reject) => {
        const giveUp = (error: Error) => {
          reject(error)
          socket.destroy()
        }
        socket.setTimeout(timeoutMs, () => giveUp(new PrinterUnreachable(`No answer from ${host}:${port} in time.`)))
        socket.on('error', (error: NodeJS.ErrnoException) => {
          const { code = '' } = error
          giveUp(UNREACHABLE.has(code) ? new PrinterUnreachable(`Can't reach ${host}:${port} (${code}).`) : error)
        })
        socket.once('finish', () => {
          socket.setTimeout(0)
          patience = setTimeout(() => socket.destroy(), timeoutMs)
          resolve()
        })
        socket.resume()
        socket.end(bytes)
      })
    },
  }
}
