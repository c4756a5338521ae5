import type { ChildOptions } from '@corvessa/shell'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startLan } from './lan-process.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a LAN process that ends is started again, after longer and longer while it keeps ending', () => {
  const exits: (() => void)[] = []
  const lan = startLan({
    desktop: {
      startChild: ({ onExit }: ChildOptions<never>) => {
        exits.push(() => onExit(1))
        return { post: () => {}, kill: () => {} }
      },
      channel: () => [
        { channel: 1, side: 0 },
        { channel: 1, side: 1 },
      ],
    },
    openMessage: () => ({}) as never,
    giveWriter: () => {},
    heard: () => {},
  })
  const startsAgainAfter = (seconds: number) => {
    const started = exits.length
    exits.at(-1)?.()
    vi.advanceTimersByTime(seconds * 1000 - 1)
    expect(exits).toHaveLength(started)
    vi.advanceTimersByTime(1)
    expect(exits).toHaveLength(started + 1)
  }
  for (const seconds of [2, 4, 8, 16, 32, 60, 60]) startsAgainAfter(seconds)
  vi.advanceTimersByTime(61_000)
  for (const seconds of [2, 4]) startsAgainAfter(seconds)

  const started = exits.length
  lan.stop()
  exits.at(-1)?.()
  vi.advanceTimersByTime(120_000)
  expect(exits).toHaveLength(started)
})
