import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { identityOf } from '../../test/lan-pcs.ts'
import { MAX_MESSAGE_BYTES } from '../shared/lan-port.ts'
import { type ChannelOptions, type Connection, SecureChannel } from './channel.ts'
import { FRAGMENT_BYTES, FrameCipher, sealed, TextReader } from './frames.ts'

type Changes = Partial<ChannelOptions> & { deviceId?: string; psk?: Buffer }
const optionsOf = ({ deviceId = 'a', psk, ...changes }: Changes): ChannelOptions => {
  const { identity, check } = identityOf(deviceId)
  return { identity: { ...identity, psk: psk ?? identity.psk }, check, hub: null, admit: () => true, ...changes }
}

/** Joins two channels by a wire that may change what the dialler, or the listener, sends. */
const join = (
  dialler: Changes,
  listener: Changes,
  meddle = (frame: string, _from: number, _number: number) => [frame],
) => {
  const ends = [
    { hub: 'b', ...dialler },
    { deviceId: 'b', ...listener },
  ].map(() => ({
    heard: [] as string[],
    said: [] as string[],
    connection: null as Connection | null,
  }))
  const channels: SecureChannel[] = []
  const open = (at: number, changes: Changes) => {
    const end = ends[at]!
    let number = 0
    const wire = {
      send: (frame: string) => {
        const frames = meddle(frame, at, number++)
        queueMicrotask(() => {
          for (const sent of frames) void channels[1 - at]?.receive(sent)
        })
      },
      close: (reason: string) => {
        end.said.push(`close ${reason}`)
        queueMicrotask(() => channels[1 - at]?.closed())
      },
      abort: () => queueMicrotask(() => channels[1 - at]?.closed()),
    }
    channels[at] = new SecureChannel(wire, optionsOf(changes), {
      established: (node, connection) => {
        end.connection = connection
        end.said.push(`open ${node}`)
        return {
          receive: async text => void end.heard.push(text),
          closed: () => void end.said.push('closed'),
        }
      },
      failed: reason => void end.said.push(reason),
    })
  }
  open(1, { deviceId: 'b', ...listener })
  open(0, { hub: 'b', ...dialler })
  return { channels, dialler: ends[0]!, listener: ends[1]! }
}

test('two PCs of a pharmacy prove themselves and then hear each other, in whole texts and in order', async () => {
  const { dialler, listener } = join({}, {})
  await expect.poll(() => dialler.said).toEqual(['open b'])
  expect(listener.said).toEqual(['open a'])
  const texts = ['', 'é'.repeat(FRAGMENT_BYTES), 'last']
  for (const text of texts) dialler.connection?.send(text)
  listener.connection?.send('back')
  await expect.poll(() => listener.heard).toEqual(texts)
  expect(dialler.heard).toEqual(['back'])
  dialler.connection?.close('done')
  await expect.poll(() => listener.said).toEqual(['open a', 'closed'])
  expect(dialler.said).toEqual(['open b', 'close done', 'closed'])
  dialler.connection?.send('too late')
  await wait(20)
  expect(listener.heard).toEqual(texts)
})

const hi = (changes: object) => (frame: string, from: number, number: number) =>
  from === 0 && number === 0 ? [JSON.stringify({ ...JSON.parse(frame), ...changes })] : [frame]

test.each<[string, Changes, Changes, string, string, Parameters<typeof join>[2]?]>([
  ['another Pharmacy Key', { psk: Buffer.alloc(32) }, {}, 'closed', 'refused'],
  ['a retired PC', { deviceId: 'retired' }, {}, 'closed', 'unknownDevice'],
  ['a PC that nobody registered', { deviceId: 'stranger' }, {}, 'closed', 'unknownDevice'],
  ['another PC than the one dialled', {}, { deviceId: 'stranger' }, 'closed', 'notForUs'],
  ['a PC that reached itself', { deviceId: 'b' }, {}, 'closed', 'refused'],
  ['a PC that may have no session now', {}, { admit: () => false }, 'closed', 'tooManyReconnects'],
  ['a key of 31 bytes', {}, {}, 'closed', 'malformed', hi({ e: Buffer.alloc(31).toString('base64') })],
  ['another version', {}, {}, 'closed', 'malformed', hi({ v: 2 })],
  ['a hi that is too long', {}, {}, 'closed', 'malformed', hi({ more: 'x'.repeat(4096) })],
  ['a key that agrees with every other', {}, {}, 'closed', 'error', hi({ e: Buffer.alloc(32).toString('base64') })],
  [
    'a proof changed on its way',
    {},
    {},
    'closed',
    'refused',
    (frame, from, number) =>
      from === 0 && number === 1 ? [(frame.startsWith('A') ? 'B' : 'A') + frame.slice(1)] : [frame],
  ],
])('%s gets no session', async (_what, dialling, listening, diallerFails, listenerFails, meddle) => {
  const { dialler, listener } = join(dialling, listening, meddle)
  await expect.poll(() => [dialler.said, listener.said]).toEqual([[diallerFails], [listenerFails]])
})

test('who says nothing is heard nothing from, and dropped after three seconds', async () => {
  let sent = 0
  const said: string[] = []
  const wire = { send: () => void sent++, close: () => {}, abort: () => void said.push('aborted') }
  const failed = (reason: string) => void said.push(reason)
  new SecureChannel(wire, optionsOf({}), { failed, established: () => expect.unreachable() })
  await expect.poll(() => said).toEqual(['aborted', 'timeout'])
  expect(sent).toBe(0)
})

test('a text is read only from its own frames, in their order, and up to its limit', () => {
  const key = Buffer.alloc(32, 1)
  const read = (frames: string[], most = MAX_MESSAGE_BYTES) => {
    const reader = new TextReader(new FrameCipher(key))
    return frames.map(frame => reader.read(frame, most)).at(-1)
  }
  const largest = 'x'.repeat(MAX_MESSAGE_BYTES)
  const frames = sealed(new FrameCipher(key), largest)
  expect(frames).toHaveLength(MAX_MESSAGE_BYTES / FRAGMENT_BYTES)
  const whole = read(frames)
  expect(whole !== 'refused' && whole?.text === largest).toBe(true)
  expect(read(sealed(new FrameCipher(key), `${largest}x`))).toBe('refused')

  const [first = '', second = ''] = sealed(new FrameCipher(key), 'x'.repeat(FRAGMENT_BYTES + 1))
  expect(read([first, first])).toBe('refused')
  expect(read([second])).toBe('refused')
  const flagged = (...bytes: number[]) => new FrameCipher(key).seal(Buffer.of(...bytes))
  expect(read([flagged(2, 65)])).toBe('refused')
  expect(read([flagged(1)])).toBe('refused') // it would never reach the limit
  expect(read([flagged(0)])).toEqual({ text: '' })
})
