import { createServer } from 'node:http'
import { type AddressInfo, connect, type Socket } from 'node:net'
import { afterEach, expect, test } from 'vitest'
import { WebSocket } from 'ws'
import { identityOf } from '../../test/lan-pcs.ts'
import type { Connection, Session } from './channel.ts'
import { dialSecure } from './dialler.ts'
import { LanListener } from './listener.ts'

const closing: (() => unknown)[] = []
afterEach(async () => {
  // In reverse, so that the callers end before the listener they are connected to.
  for (const close of closing.splice(0).reverse()) await close()
})

const openListener = async (port = 0) => {
  const said: string[] = []
  const proven = new Set<string>()
  // Moves only when a test sets it, which makes the limits per minute exact. Socket timeouts still
  // run in real time.
  const clock = { now: 0 }
  const listener = new LanListener({
    ...identityOf('b'),
    host: '0.0.0.0',
    port,
    now: () => clock.now,
    proven,
    open: (_connection, { node }) => {
      said.push(`open ${node}`)
      return { receive: async text => void said.push(text), closed: () => void said.push(`closed ${node}`) }
    },
  })
  closing.push(() => listener.close())
  return { port: await listener.listen(), said, proven, clock }
}

const silent: Session = { receive: async () => {}, closed: () => {} }
/**
 * Rejects when the handshake fails. The connection itself comes only through the callback, hence
 * the promise beside it.
 */
const dial = async (node: string, port: number): Promise<Connection> => {
  const { promise, resolve } = Promise.withResolvers<Connection>()
  await dialSecure(`ws://127.0.0.1:${port}`, 'b', identityOf(node), connection => {
    resolve(connection)
    return silent
  })
  return promise
}

/** What somebody on the network does from one of his addresses. */
const knock = (port: number, from: string) => {
  const socket: Socket = connect({ port, host: '127.0.0.1', localAddress: from })
  const knocked = { socket, heard: '', ended: false }
  socket.on('data', data => {
    knocked.heard += data
  })
  // Being cut off is expected here, and an error event without a handler would throw.
  socket.on('error', () => {})
  socket.on('close', () => {
    knocked.ended = true
  })
  closing.push(() => socket.destroy())
  return knocked
}
/** Begins like a PC, and then says nothing. Resolves once it is let in, or not. */
const beginHandshake = (port: number, from: string, onClose = () => {}) =>
  new Promise<'let in' | 'refused'>(resolve => {
    const socket = new WebSocket(`ws://127.0.0.1:${port}`, { localAddress: from })
    socket.on('open', () => resolve('let in'))
    socket.on('error', () => resolve('refused'))
    socket.on('close', onClose)
    closing.push(() => socket.terminate())
  })

test('a PC has one session, the last that it opened, and six in a minute at most', async () => {
  const { port, said, clock } = await openListener()
  for (let number = 1; number <= 6; number++) await dial('a', port)
  // The seventh within the same minute. The limit is for each PC, so c still gets in.
  await expect(dial('a', port)).rejects.toThrow('closed')
  await (await dial('c', port)).send('hello')
  await expect.poll(() => said.slice(-2)).toEqual(['open c', 'hello'])
  // Six dials make one plain opening and five replacements. The refused seventh leaves no trace,
  // so it didn't close the session that was there.
  const replaced = Array.from({ length: 5 }, () => ['closed a', 'open a']).flat()
  expect(said.slice(0, -2)).toEqual(['open a', ...replaced])
  // A minute on, the six no longer count.
  clock.now = 60_000
  await dial('a', port)
  await expect(dial('retired', port)).rejects.toThrow('closed')
})

test('whoever opens more connections than a PC needs, says nothing or speaks otherwise is turned away', async () => {
  const { port } = await openListener()
  // One more than the four that an address may have at once, so just one of them gets the 503.
  const knocks = Array.from({ length: 5 }, () => knock(port, '127.0.0.2'))
  await expect
    .poll(() => knocks.filter(({ ended }) => ended).map(({ heard }) => heard.slice(0, 13)))
    .toEqual(['HTTP/1.1 503 '])
  const plain = knock(port, '127.0.0.3')
  plain.socket.write('GET / HTTP/1.1\r\nHost: x\r\n\r\n')
  await expect.poll(() => plain.ended).toBe(true)
  // A plain request is cut off without any answer, unlike one connection too many.
  expect(plain.heard).toBe('')
  // The other four said nothing, and end when the server's timeout for silence runs out.
  await expect.poll(() => knocks.every(({ ended }) => ended)).toBe(true)
})

test('strangers make room for who comes after them, and never cut off an address that proved itself', async () => {
  const { port, proven } = await openListener()
  const cut: string[] = []
  const begin = (name: string, from: string) => beginHandshake(port, from, () => cut.push(name))
  // Four addresses with two handshakes each fill all eight places.
  for (const host of [2, 3, 4, 5]) {
    expect(await begin(`first of ${host}`, `127.0.0.${host}`)).toBe('let in')
    expect(await begin(`second of ${host}`, `127.0.0.${host}`)).toBe('let in')
  }
  // Refused for its address, which has two already, before the listener looks for somebody to cut.
  expect(await begin('third of 2', '127.0.0.2')).toBe('refused')
  proven.add('127.0.0.2')
  await dial('a', port)
  await expect.poll(() => cut.slice(0, 2)).toEqual(['third of 2', 'first of 3'])

  for (const host of [3, 4, 5, 6]) proven.add(`127.0.0.${host}`)
  // One was cut and the dial has finished its handshake, so seven places are taken and this is the
  // eighth. The next finds only proved addresses, and nobody to push out.
  expect(await begin('first of 6', '127.0.0.6')).toBe('let in')
  expect(await begin('first of 7', '127.0.0.7')).toBe('refused')
})

test('a flood from many addresses leaves the places of the pharmacy’s own PCs free', async () => {
  const { port, proven } = await openListener()
  await dial('a', port)
  expect(proven.has('127.0.0.1')).toBe(true)
  const flood = Array.from({ length: 80 }, (_, number) => knock(port, `127.0.1.${number + 1}`))
  // An address that isn't proved gets in while at most 57 connections are open. The session of a
  // is one, which leaves 56 for the flood.
  await expect.poll(() => flood.filter(({ ended }) => ended).length).toBeGreaterThanOrEqual(80 - 56)
  // Comes from the address that a proved, so it may use the eight places kept back.
  await dial('c', port)
})

test('a PC that nobody knows here yet gets in while strangers begin handshakes from many addresses', async () => {
  const { port, proven } = await openListener()
  let over = false
  const strangers = Array.from({ length: 60 }, async (_, number) => {
    // Begins again as soon as it is let in or refused, so the places for handshakes stay
    // contested.
    while (!over) await beginHandshake(port, `127.0.2.${number + 1}`)
  })
  // A try may be refused or cut off. String turns that into a text that doesn't match, so the poll
  // dials again.
  await expect.poll(() => dial('a', port).then(() => [...proven], String)).toEqual(['127.0.0.1'])
  over = true
  // Each stranger finishes the handshake it is in before it sees that it's over.
  await Promise.all(strangers)
})

test('when another program has the port, any free one is taken', async () => {
  const other = createServer().listen(0, '0.0.0.0')
  closing.push(() => other.close())
  await new Promise(resolve => other.once('listening', resolve))
  const { port: taken } = other.address() as AddressInfo
  const { port } = await openListener(taken)
  expect(port).not.toBe(taken)
  await dial('a', port)
})
