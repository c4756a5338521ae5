import type { PageShell, Port } from '@corvessa/shell/page'
import { beforeEach, expect, test, vi } from 'vitest'
import type { NumberedAnswer, WriterBridge } from '../shared/writer-requests.ts'
import { pageBridge } from './page-bridge.ts'

/** The writer's end of the port, and what arrived there. */
let arrived: unknown[]
let answer: (answer: NumberedAnswer) => void
let close: () => void
let handOver: () => void
let writer: WriterBridge

beforeEach(() => {
  arrived = []
  const page: { corvessaWriter?: WriterBridge } = {}
  vi.stubGlobal('window', page)
  const given = Promise.withResolvers<Port<never, never>>()
  const port = {
    post: (request: unknown) => void arrived.push(structuredClone(request)),
    listen: (take: typeof answer, closed: () => void) => {
      answer = take
      close = closed
    },
    close: () => {},
  }
  handOver = () => given.resolve(port as never)
  const shell: PageShell = { call: async () => null, port: () => given.promise as never }
  pageBridge(shell)
  writer = page.corvessaWriter!
  return () => void vi.unstubAllGlobals()
})

const ask = (type: string, more = {}) => writer.call({ kind: 'query', query: { type }, ...more })
const asked = (type: string, id: number) => ({ kind: 'query', query: { type }, id })

test('what is asked before there is a port goes out in its order, and each answer finds its caller', async () => {
  const calls = [ask('staff'), ask('session', { id: 1 }), ask('roles')]
  handOver()
  await expect.poll(() => arrived).toEqual([asked('staff', 1), asked('session', 2), asked('roles', 3)])
  answer({ id: 3, ok: true, result: 'third' })
  answer({ id: 3, ok: true, result: 'again' })
  answer({ ok: true, result: 'of nobody' })
  answer({ id: 1, ok: true, result: 'first' })
  answer({ id: 2, ok: false, error: { code: 'notSignedIn', message: 'Nobody is signed in.' } })
  expect(await Promise.all(calls)).toEqual([
    { ok: true, result: 'first' },
    { ok: false, error: { code: 'notSignedIn', message: 'Nobody is signed in.' } },
    { ok: true, result: 'third' },
  ])
})

test('a writer that goes away leaves nobody waiting', async () => {
  handOver()
  const calls = [ask('staff'), ask('session')]
  await expect.poll(() => arrived).toHaveLength(2)
  close()
  const gone = { ok: false, error: { code: 'internal', message: 'The writer went away.' } }
  expect(await Promise.all(calls)).toEqual([gone, gone])
  void ask('roles')
  expect(arrived).toHaveLength(2)
})

test('a request that no message can carry is answered, and holds up no other', async () => {
  const calls = [ask('staff', { at: () => {} }), ask('session')]
  handOver()
  await expect.poll(() => arrived).toEqual([asked('session', 2)])
  expect(await calls[0]).toMatchObject({ ok: false, error: { code: 'internal' } })
})
