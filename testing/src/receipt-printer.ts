/** A receipt printer on the network, as the counter reaches one: it takes connections, and prints whatever they bring. */
import { once } from 'node:events'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'

export interface PrinterHabits {
  /** Whether it reports its state: when it is reached, and again after each piece that it printed. */
  talks?: boolean
  /** How long it waits before it reads what has come. */
  slowMs?: number
  /** Whether it takes the connection, but reads nothing. */
  jammed?: boolean
  /** Whether it goes off in the middle of a job. */
  breaksOff?: boolean
}

export interface ReceiptPrinter {
  port: number
  /** May change from one job to the next. */
  habits: PrinterHabits
  /** What each connection has brought so far. */
  jobs: Uint8Array[]
  switchOff(): Promise<void>
}

const STATUS = Uint8Array.of(0x14, 0, 0, 0x0f)

export const openReceiptPrinter = async (habits: PrinterHabits = {}): Promise<ReceiptPrinter> => {
  const connected = new Set<Socket>()

  const print = async (socket: Socket): Promise<void> => {
    const { talks, slowMs = 0, jammed, breaksOff } = printer.habits
    const job = printer.jobs.push(Buffer.of()) - 1
    if (talks) socket.write(STATUS)
    if (jammed) return
    await wait(slowMs)
    for await (const piece of socket) {
      if (breaksOff) return void socket.resetAndDestroy()
      printer.jobs[job] = Buffer.concat([printer.jobs[job] ?? Buffer.of(), piece])
      if (talks) socket.write(STATUS)
    }
  }

  // Until the printer reads it, what has come waits in the system's memory, and is lost when the counter closes the connection.
  const server = createServer({ pauseOnConnect: true }, socket => {
    connected.add(socket)
    socket.once('close', () => connected.delete(socket))
    print(socket).catch(() => {}) // the counter hung up: what came until then is printed
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')

  const printer: ReceiptPrinter = {
    port: (server.address() as AddressInfo).port,
    habits,
    jobs: [],
    switchOff: async () => {
      for (const socket of connected) socket.destroy()
      server.close()
      await once(server, 'close')
    },
  }
  return printer
}
