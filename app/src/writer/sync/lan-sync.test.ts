import { openTimers } from '@corvessa/testing'
import { expect, test } from 'vitest'
import { type LanConnection, type LanSync, openLanSync } from './lan-sync.ts'

interface PcOptions {
  /** The PC that it knows as the Main PC. */
  main?: string
  /** Others can't dial it, and it knows that. */
  unheard?: boolean
  /** Others can't dial it, because of a firewall that it doesn't know of. */
  blocked?: boolean
}

interface PcOnSwitch extends PcOptions {
  lan: LanSync
  isOn: boolean
  sessions: { node: string; end(): void }[]
  hubs: (string | null)[]
}

/** PCs on one switch, each deciding alone. */
const openSwitch = (named: Record<string, PcOptions>) => {
  const timers = openTimers()
  const pcs = new Map<string, PcOnSwitch>()
  let joined = 0

  const hold = (id: string, node: string, closed: () => void) => {
    const { sessions, lan } = pcs.get(id)!
    const session = {
      node,
      end: () => {
        if (!sessions.includes(session)) return
        sessions.splice(sessions.indexOf(session), 1)
        closed()
        lan.changed()
      },
    }
    sessions.push(session)
    lan.changed()
    return session
  }

  const start = (id: string, options: PcOptions): void => {
    const hubs: (string | null)[] = []
    const lan = openLanSync({
      self: id,
      clock: timers,
      mainPc: () => options.main ?? null,
      eligible: () => true,
      reachable: () => !options.unheard,
      sessions: () => pcs.get(id)?.sessions.map(({ node }) => node) ?? [],
      onHub: hub => void hubs.push(hub),
      open: () => ({ opened: Promise.resolve(), receive: async () => {}, closed: () => {} }),
      dial: (node, ends) => {
        timers.after(100, () => {
          const other = pcs.get(node)
          if (!other?.isOn || other.unheard || other.blocked) return ends.failed()
          let isClosed = false
          const held: { end(): void }[] = []
          const connection: LanConnection = {
            send: () => {},
            close: () => {
              isClosed = true
              timers.after(1, () => {
                for (const end of held) end.end()
              })
            },
          }
          const session = ends.opened(connection)
          if (!session) return
          joined++
          held.push(hold(id, node, session.closed))
          // The PC that was dialled hears of it a little later.
          timers.after(100, () => {
            if (!isClosed) held.push(hold(node, id, () => {}))
          })
        })
      },
    })
    pcs.set(id, { ...options, lan, isOn: true, sessions: [], hubs })
  }
  for (const [id, options] of Object.entries(named)) start(id, options)
  for (const [id, { lan }] of pcs) {
    for (const [other, { unheard }] of pcs) if (other !== id && !unheard) lan.found(other)
  }

  const on = () => [...pcs.values()].filter(({ isOn }) => isOn)
  return {
    pass: (seconds: number) => {
      for (let step = 0; step < seconds * 20; step++) timers.pass(50)
    },
    switchOff: (id: string) => {
      const pc = pcs.get(id)!
      pc.isOn = false
      pc.lan.stop()
      for (const other of on()) for (const session of [...other.sessions]) if (session.node === id) session.end()
    },
    joined: () => joined,
    hubs: () => on().map(({ lan }) => lan.currentHub()),
    hubChanges: () => on().reduce((changes, { hubs }) => changes + hubs.length, 0),
    /** How many sessions there are between the PCs. */
    sessions: () => on().reduce((sum, { sessions }) => sum + sessions.length, 0) / 2,
  }
}

test.each<[string, Record<string, PcOptions>, string | null, number]>([
  ['one is alone', { a: {} }, null, 0],
  ['none is the Main PC', { b: {}, a: {}, c: {} }, 'a', 3],
  ['one is the Main PC', { a: { main: 'c' }, b: { main: 'c' }, c: { main: 'c' } }, 'c', 3],
  ['the Main PC is off', { a: { main: 'x' }, b: { main: 'x' } }, 'a', 1],
  ['nobody reaches the first', { a: { unheard: true }, b: {}, c: {} }, 'b', 3],
  ["nobody reaches the first, which doesn't know it", { a: { blocked: true }, b: {}, c: {} }, 'a', 3],
])('PCs on one switch meet once each, and choose one hub: %s', (_, named, hub, sessions) => {
  const lan = openSwitch(named)
  lan.pass(30)
  const { joined, hubChanges } = { joined: lan.joined(), hubChanges: lan.hubChanges() }
  expect(lan.hubs()).toEqual(Object.keys(named).map(() => hub))
  expect(lan.sessions()).toBe(sessions)
  lan.pass(600)
  expect(lan.sessions()).toBe(sessions)
  expect([lan.joined(), lan.hubChanges()]).toEqual([joined, hubChanges])
})

test('two PCs of which only the later one knows that it is the Main PC meet, and stay together', () => {
  const lan = openSwitch({ a: {}, b: { main: 'b' } })
  lan.pass(600)
  expect([lan.sessions(), lan.joined()]).toEqual([1, 1])
})

test('the others choose a new hub when theirs is switched off', () => {
  const lan = openSwitch({ a: {}, b: {}, c: {}, d: {} })
  lan.pass(30)
  lan.switchOff('a')
  lan.pass(10)
  expect(lan.hubs()).toEqual(['b', 'b', 'b'])
  expect(lan.sessions()).toBe(3)
})
