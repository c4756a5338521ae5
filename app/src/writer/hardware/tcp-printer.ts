/** A receipt printer on the network. */
import { connect } from 'node:net'
import { type HardwarePorts, PrinterUnreachable } from './hardware-ports.ts'

/** Errors of a printer that is off, unplugged or at another address. */
const UNREACHABLE = new Set([
  ...['ECONNREFUSED', 'ECONNRESET', 'EHOSTUNREACH', 'ENETUNREACH', 'EHOSTDOWN'],
  ...['ETIMEDOUT', 'ENOTFOUND', 'EAI_AGAIN'],
])

/**
 * The connection is cut after this time. By then even a long receipt is on paper, also on a printer that first waits for more.
 */
const CUT_AFTER_MS = 120_000

export const tcpPrinter = ({ timeoutMs = 5_000 } = {}): HardwarePorts['network'] => {
  let nextMayGo: Promise<void> = Promise.resolve()

  return {
    /**
     * Resolves once everything is sent. The connection stays until the printer has read it all and closes; the next job waits
     * for that, but not for long. What the printer answers is read and dropped. To close with unread answers, or before the
     * printer has read everything, would cut off the end of the receipt.
     */
    send: async (host, port, bytes) => {
      const before = nextMayGo
      const over = Promise.withResolvers<void>()
      nextMayGo = over.promise
      await before

      const socket = connect({ host: host.replace(/^\[(.*)\]$/, '$1'), port })
      const timers: NodeJS.Timeout[] = []
      socket.once('close', () => {
        for (const timer of timers) clearTimeout(timer)
        over.resolve()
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
          timers.push(
            setTimeout(over.resolve, timeoutMs),
            setTimeout(() => socket.destroy(), CUT_AFTER_MS),
          )
          resolve()
        })
        socket.resume()
        socket.end(bytes)
      })
    },
  }
}
