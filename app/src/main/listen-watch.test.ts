import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ListenWatch } from './listen-watch.ts'
import { type FirewallLook, firewallForRun, installedFirewall, lookOf } from './windows-firewall.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const allowed: FirewallLook = { firewall: 'allowed', mayListen: true }
const notAllowed: FirewallLook = { firewall: 'notAllowed', mayListen: false }

const openWatch = async (says: () => Promise<FirewallLook>) => {
  const pc = { network: 'home', others: true, changes: [] as boolean[], says }
  const reads: number[] = []
  const started = performance.now()
  const watch = new ListenWatch({
    look: () => {
      reads.push(Math.round((performance.now() - started) / 1000))
      return pc.says()
    },
    network: () => pc.network,
    others: () => pc.others,
    changed: listening => void pc.changes.push(listening),
  })
  watch.start()
  await vi.advanceTimersByTimeAsync(0)
  const readsIn = async (minutes: number) => {
    reads.splice(0)
    const from = Math.round((performance.now() - started) / 1000)
    await vi.advanceTimersByTimeAsync(minutes * 60_000)
    return reads.map(at => at - from)
  }
  return { pc, watch, readsIn }
}

test('Windows’ answer decides at once, and is asked again soon after a change', async () => {
  const { pc, watch, readsIn } = await openWatch(async () => notAllowed)
  expect([watch.current(), watch.keepsFromOthers()]).toEqual([false, true])
  expect(await readsIn(20)).toEqual([600, 1200])
  pc.network = 'shop'
  expect(await readsIn(2)).toEqual([10, 30, 50, 70, 90])
  pc.says = async () => allowed
  await watch.lookForScreen()
  expect([watch.current(), watch.keepsFromOthers(), pc.changes]).toEqual([true, false, [false, true]])
  expect(await readsIn(31)).toEqual([1800])
  pc.says = async () => 'timedOut'
  expect(await readsIn(60)).toHaveLength(2)
  expect(watch.current()).toBe(true)
  pc.others = false
  expect(await readsIn(60)).toEqual([])
})

test.each<[string, () => Promise<FirewallLook>, number[]]>([
  ['fails', () => new Promise((_, reject) => void setTimeout(reject, 500)), [10, 70, 130, 190, 250, 310, 2110]],
  ['never answers', () => new Promise(() => {}), []],
])('a PC whose Windows %s can be reached all the same', async (_what, says, reads) => {
  const { watch, readsIn, pc } = await openWatch(says)
  expect(watch.current()).toBe(null)
  const made = await readsIn(36)
  if (reads.length > 0) expect(made).toEqual(reads)
  expect([watch.current(), watch.keepsFromOthers(), pc.changes]).toEqual([true, false, [true]])
})

const rule = (action: string, profile: string, enabled = 'True') => ({ action, enabled, profile })
const on = (...names: string[]) =>
  ['Domain', 'Private', 'Public'].map(name => ({ name, enabled: names.includes(name) ? 'True' : 'False' }))

test.each([
  ['allowed', true, [rule('Allow', 'Domain, Private')], ['Private'], on('Private')],
  ['allowed', true, [], ['Private'], on('Public')],
  ['allowed', true, [], ['DomainAuthenticated'], on('Private')],
  ['notAllowed', false, [], ['Private', 'Public'], on('Public')],
  ['notAllowed', false, [rule('Allow', 'Public'), rule('Allow', 'Any', 'False')], ['Private'], on('Private')],
  ['blocked', false, [rule('Allow', 'Any'), rule('Block', 'Domain, Private')], ['Private'], on('Private')],
  ['allowed', true, [rule('Allow', 'Any'), rule('Block', 'Any', 'False')], ['Private'], on('Private')],
  ['notPrivate', false, [rule('Allow', 'Any')], ['Public'], on('Public')],
  ['allowed', false, [rule('Allow', 'Any')], [], on('Public')],
])(
  'the firewall is %s, and it is %s that other PCs may reach this one',
  (firewall, mayListen, rules, networks, profiles) => {
    expect(lookOf({ rules, networks, profiles })).toEqual({ firewall, mayListen })
  },
)

/** What PowerShell prints when it runs the script. */
const ANSWER =
  '{"rules":[{"enabled":"True","profile":"Private","action":"Allow"}],"networks":["Private"],"profiles":[{"name":"Domain","enabled":"True"},{"name":"Private","enabled":"True"},{"name":"Public","enabled":"True"}]}\r\n'

test('what PowerShell brings is read, and what it fails at is no answer', async () => {
  const ran = (stdout: string, code: number | null = 0, timedOut = false) =>
    installedFirewall('C:\\Corvessa.exe', async () => ({ code, stdout, timedOut }))
  expect(await ran(ANSWER).look()).toEqual(allowed)
  expect(await ran(ANSWER, 1).look()).toBe(null)
  expect(await ran('', null, true).look()).toBe('timedOut')
  for (const unread of ['', 'null', '{"rules":[]}']) expect(await ran(unread).look()).toBe(null)
  expect([await ran('').allow(), await ran('', 1223).allow(), await ran('', 5).allow()]).toEqual([
    'added',
    'declined',
    'notAdded',
  ])
  const never = installedFirewall('C:\\a" program=any "b.exe', () => expect.unreachable())
  expect(await never.allow()).toBe('notAdded')
  const simulated = firewallForRun(['--firewall-state=blocked'])
  expect([await simulated.allow(), await simulated.look()]).toEqual(['added', allowed])
})
