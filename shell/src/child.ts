/** What the shell offers to a child process of main. */
import type { FromChild, ToChild } from './child-messages.ts'
import type { Port } from './port.ts'
import { nodeWire, type WireEnd } from './wire.ts'

export type { Port } from './port.ts'

export interface ChildOfMain<FromMain> {
  /** A message from main, with the port that came with it. */
  onMessage(message: FromMain, port: Port | null): void
  /** Called when main has ended without saying so. The process ends when this has finished, or after three seconds. */
  onMainGone(): void | Promise<void>
}

export interface Main<ToMain> {
  post(message: ToMain): void
  /** Ends this process once everything that it has posted is on its way. */
  exit(code: number): Promise<never>
}

const goneWithinMs = 3_000

export const joinMain = <ToMain, FromMain>({ onMessage, onMainGone }: ChildOfMain<FromMain>): Main<ToMain> => {
  const { openEnd } = nodeWire()
  const ends = new Map<number, WireEnd>()
  let sent: Promise<void> = Promise.resolve()
  const send = (message: FromChild) => {
    if (process.connected) sent = new Promise(resolve => void process.send?.(message, () => resolve()))
  }
  const openPort = (port: number): Port => {
    const end = openEnd(text => send({ kind: 'port', port, text }))
    ends.set(port, end)
    return end.port
  }

  process.on('message', (received: ToChild) => {
    if (received.kind === 'main') {
      const port = received.port === null ? null : openPort(received.port)
      onMessage(received.message as FromMain, port) // both are of one build
      return
    }
    ends.get(received.port)?.receive(received.text)
    if (received.text === null) ends.delete(received.port)
  })
  process.once('disconnect', async () => {
    setTimeout(() => process.exit(), goneWithinMs)
    await onMainGone()
    process.exit()
  })
  // A signal from a terminal reaches every process of the program: main decides what it means.
  for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => {})

  return {
    post: message => send({ kind: 'main', message }),
    exit: async code => {
      await sent
      process.exit(code)
    },
  }
}
