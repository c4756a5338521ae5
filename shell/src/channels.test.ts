import { expect, test } from 'vitest'
import { openChannels } from './channels.ts'
import { nodeWire } from './wire.ts'

const holder = () => {
  const got: (string | null)[] = []
  return { got, deliver: (_port: number, text: string | null) => void got.push(text) }
}

test('what is posted before the other end is handed out waits for it, and so does the close', () => {
  const channels = openChannels()
  const [here, there] = channels.create()
  const [writer, page, late] = [holder(), holder(), holder()]
  let port = 0
  channels.give(here, writer, given => {
    port = given
  })
  for (const text of ['first', 'second', null]) channels.relay(writer, port, text)
  channels.give(there, page, () => page.got.push('is told of the port'))
  expect(page.got).toEqual(['is told of the port', 'first', 'second', null])
  expect(() => channels.give(there, late, () => {})).toThrow('handed out before')
})

test('when a holder goes, every other end of its channels hears of it once', () => {
  const channels = openChannels()
  const gone = holder()
  const others = [holder(), holder()]
  for (const other of others) {
    const [a, b] = channels.create()
    channels.give(a, other, () => {})
    channels.give(b, gone, () => {})
  }
  channels.drop(gone)
  channels.drop(gone)
  expect(others.map(({ got }) => got)).toEqual([[null], [null]])
  expect(gone.got).toEqual([])
})

test('nobody posts on a port that another holds', () => {
  const channels = openChannels()
  const [writer, page, stranger] = [holder(), holder(), holder()]
  const [here, there] = channels.create()
  const ports: number[] = []
  channels.give(here, writer, port => ports.push(port))
  channels.give(there, page, port => ports.push(port))
  for (const port of ports) for (const text of ['not theirs', null]) channels.relay(stranger, port, text)
  channels.relay(page, ports[1]!, 'heard')
  expect([writer.got, page.got]).toEqual([['heard'], []])
})

test('a text without end is dropped, and the next is heard', () => {
  const { joiner } = nodeWire()
  const heard: string[] = []
  const hear = joiner(text => void heard.push(text), 10)
  for (const part of ['+12345', '+67890', '+1', '.end', '+one', '.two']) hear(part)
  expect(heard).toEqual(['onetwo'])
})

test('a port refuses what would arrive as something else', () => {
  const { openEnd } = nodeWire()
  const sent: (string | null)[] = []
  const { port } = openEnd(text => void sent.push(text))
  expect(() => port.post({ at: new Date(0) })).toThrow('plain records, not a Date')
  expect(() => port.post([new Map()])).toThrow('plain records, not a Map')
  expect(() => port.post({ $bytes: 'AA==' })).toThrow('no member named $bytes')
  expect(sent).toEqual([])
})
