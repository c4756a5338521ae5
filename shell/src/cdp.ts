/** The browser's DevTools protocol over a pair of pipes: JSON texts, each ended by a zero byte. */
import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events

export type Send = <Method extends keyof Commands>(
  method: Method,
  ...params: Commands[Method]['paramsType']
) => Promise<Commands[Method]['returnType']>

export interface Cdp {
  /** A command to the browser itself. */
  send: Send
  /** Commands to one page, by its session. */
  to(session: string): Send
  on<Event extends keyof Events>(event: Event, take: (params: Events[Event][0], session: string) => void): void
}

export class BrowserGone extends Error {}

interface Received {
  id?: number
  // `never` fits every command's answer: the protocol's own types say what each one is.
  result: never
  error?: { message: string }
  method: string
  params: never
  sessionId?: string
}

interface Waiter {
  method: string
  resolve(result: never): void
  reject(reason: Error): void
}

/** In bytes. The browser also tells what page scripts write to their console, whose texts may have any length. */
const longestMessage = 2 ** 27

export const openCdp = (output: Writable, input: Readable): Cdp => {
  const waiting = new Map<number, Waiter>()
  const takers = new Map<string, ((params: never, session: string) => void)[]>()
  let last = 0

  const receive = (received: Received) => {
    if (received.id === undefined) {
      for (const take of takers.get(received.method) ?? []) take(received.params, received.sessionId ?? '')
      return
    }
    const waiter = waiting.get(received.id)
    waiting.delete(received.id)
    if (received.error) waiter?.reject(new Error(`${waiter.method}: ${received.error.message}`))
    else waiter?.resolve(received.result)
  }

  let begun: Buffer[] = []
  let length = 0
  const add = (part: Buffer) => {
    length += part.length
    if (length <= longestMessage) begun.push(part)
  }
  input.on('data', (chunk: Buffer) => {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      add(chunk.subarray(start, end))
      const text = length <= longestMessage ? Buffer.concat(begun).toString() : null
      begun = []
      length = 0
      start = end + 1
      if (text !== null) receive(JSON.parse(text))
      else console.error('A message of the browser that was too long was dropped')
    }
    if (start < chunk.length) add(chunk.subarray(start))
  })
  input.on('close', () => {
    for (const { method, reject } of waiting.values()) reject(new BrowserGone(`${method}: the browser has gone`))
    waiting.clear()
  })
  for (const stream of [output, input]) stream.on('error', () => {}) // the end of the browser's process tells it

  const sendTo =
    (sessionId?: string): Send =>
    (method, ...[params]) =>
      new Promise((resolve, reject) => {
        if (!output.writable) return reject(new BrowserGone(`${method}: the browser has gone`))
        const id = ++last
        waiting.set(id, { method, resolve, reject })
        output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
      })

  return {
    send: sendTo(),
    to: sendTo,
    on: (event, take) => {
      takers.set(event, [...(takers.get(event) ?? []), take])
    },
  }
}
