import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import { WebSocket, WebSocketServer } from 'ws'
import { wireOf } from './connection.ts'

test('a PC that asks and never reads the answers is cut off before it fills the memory', async () => {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 })
  await once(server, 'listening')
  const other = new WebSocket(`ws://127.0.0.1:${(server.address() as AddressInfo).port}`)
  const [[socket]] = await Promise.all([once(server, 'connection') as Promise<[WebSocket]>, once(other, 'open')])
  other.pause()
  const wire = wireOf(socket)
  const send = (megabytes: number) => {
    for (let sent = 0; sent < megabytes; sent += 8) wire.send('x'.repeat(8_000_000))
  }
  send(100)
  expect(socket.readyState).toBe(WebSocket.OPEN)
  send(100)
  expect(socket.readyState).toBe(WebSocket.CLOSING)
  other.terminate()
  server.close()
})
