import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import { Refused } from './refusal.ts'

export interface Call {
  method: string
  /** The path without its query. */
  path: string
  headers: IncomingMessage['headers']
  /** The token of the owner who is signed in. */
  token: string | null
  body: Record<string, unknown>
}

export interface Answer {
  status: number
  headers?: Record<string, string>
  /** Sent as JSON. */
  value?: unknown
  /** Sent as it is, in place of a value. */
  text?: string | Buffer
}

/** What comes between a call and its answer. Null breaks the connection. */
export type Trouble = (answer: () => Promise<Answer>, call: Call) => Answer | null | Promise<Answer | null>

export const cutOff: Trouble = () => null
/** The call is carried out, but its answer is lost. */
export const answerLost: Trouble = async answer => {
  await answer()
  return null
}
export const late =
  (ms: number): Trouble =>
  async answer => {
    await wait(ms)
    return answer()
  }
/** With this status, the caller sends its body along to the other address. */
export const redirectedTo =
  (location: string): Trouble =>
  () => ({ status: 307, headers: { location } })
export const nonsense: Trouble = () => ({ status: 200, headers: { 'content-type': 'text/html' }, text: '<p>Sign in' })

const bodyOf = async (request: IncomingMessage): Promise<Record<string, unknown>> => {
  const text = (await request.toArray()).join('')
  const body: unknown = text === '' ? {} : JSON.parse(text)
  return typeof body === 'object' && body !== null ? { ...body } : {}
}

/** Answers calls on a port of this machine, with whatever trouble a test makes. */
export const openHttp = async (port: number, work: (call: Call) => Promise<Answer>) => {
  const awaited: { path: string; trouble: Trouble; happened: () => void }[] = []
  const sockets = new Set<Socket>()
  const http = {
    /** Trouble for every call, until it is null again. */
    trouble: null as Trouble | null,
    calls: [] as Call[],
    isAway: false,
  }

  const troubleOf = ({ path }: Call): Trouble | null => {
    const at = awaited.findIndex(one => path.startsWith(one.path))
    const [first] = at < 0 ? [] : awaited.splice(at, 1)
    if (!first) return http.trouble
    return async (answer, call) => {
      try {
        return await first.trouble(answer, call)
      } finally {
        first.happened()
      }
    }
  }

  const answer = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const { method = '', url = '', headers } = request
    const token = /^Bearer (.+)$/.exec(headers.authorization ?? '')?.[1] ?? null
    const call = { method, path: url.split('?')[0] ?? '', headers, token, body: await bodyOf(request) }
    http.calls.push(call)
    const given = await (troubleOf(call) ?? (work => work()))(() => work(call), call)
    if (!given || http.isAway) return void request.socket.destroy()
    const { status, value, text = value === undefined ? '' : JSON.stringify(value), headers: more } = given
    const type = value !== undefined && { 'content-type': 'application/json' }
    response.writeHead(status, { ...type, 'content-length': Buffer.byteLength(text), ...more })
    response.end(text)
  }

  const server = createServer((request, response) => {
    answer(request, response).catch((error: unknown) => {
      if (!request.socket.destroyed) console.error('cloud:', error)
      request.socket.destroy()
    })
  })
  server.on('connection', socket => {
    if (http.isAway) return void socket.destroy()
    sockets.add(socket)
    socket.once('close', () => sockets.delete(socket))
  })
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(port, '127.0.0.1', resolve)
  })

  const cutAll = () => {
    for (const socket of sockets) socket.destroy()
  }
  return Object.assign(http, {
    server,
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,

    /** Trouble for the next call whose path begins so. Resolves once it was had. */
    next: (path: string, trouble: Trouble): Promise<void> =>
      new Promise(happened => awaited.push({ path, trouble, happened })),

    /** Cuts all connections, and takes no new one until `comeBack`. */
    goAway: () => {
      http.isAway = true
      cutAll()
    },
    comeBack: () => {
      http.isAway = false
    },
    close: async () => {
      const closed = new Promise(resolve => server.close(resolve))
      cutAll()
      await closed
    },
  })
}

export type Http = Awaited<ReturnType<typeof openHttp>>

export const answerOf = async (work: () => unknown): Promise<Answer> => {
  try {
    const value = await work()
    return Buffer.isBuffer(value) ? { status: 200, text: value } : { status: 200, value }
  } catch (error) {
    if (error instanceof Refused) return { status: error.status, value: error.answer }
    console.error('cloud:', error)
    return { status: 500, value: { error: 'internal' } }
  }
}
