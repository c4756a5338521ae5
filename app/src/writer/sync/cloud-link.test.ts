/*
 * Drives `openCloudLink` through its states on a clock that moves only when a test lets it,
 * against a fake cloud passed in as `connect`. A test sets `answers` to choose how calls end,
 * changes the role or asks as a person would, and then lets time pass. The fake notes when it was
 * called and asked for the time, so the tests compare seconds and need no network. The last test
 * checks the address rules of `syncUrlOf` alone.
 */
import { openTimers } from '@corvessa/testing'
import { expect, test } from 'vitest'
import type { LanRole } from '../clock/device-clock.ts'
import { syncUrlOf } from './cloud-connection.ts'
import { type CloudLinkOptions, openCloudLink } from './cloud-link.ts'

/** What the cloud does when it is called. */
type Answer = 'nothing' | 'drop' | 'welcome'

/** A link on a clock that is let pass, and a cloud that answers as the test says. */
const openLink = (answers: Answer, more: Partial<CloudLinkOptions> = {}) => {
  const clock = openTimers()
  const start = clock.now()
  const seconds = () => Math.round((clock.now() - start) / 100) / 10
  const sample = { proof: 'none', sentAt: 1, receivedAt: 2 }
  const cloud = {
    answers,
    answersIn: 100,
    backsUp: false,
    /** When this PC called the cloud, and when it asked for the time, in seconds. */
    called: [] as number[],
    asked: [] as number[],
    // Does nothing until the first call; each call then puts its own functions into `drop` and
    // `say`, so a test reaches the newest connection.
    drop: () => {},
    /** Has the cloud say something other than the time. */
    say: () => {},
  }
  const link = openCloudLink({
    cloudUrl: 'https://cloud.example',
    deviceId: 'pc',
    pharmacyId: 'p',
    clock,
    node: { open: () => ({ opened: Promise.resolve(), receive: async () => {}, closed: () => {} }) },
    sign: () => '',
    // One key is enough for the link to call; with an empty list it would stop at `noKeys`.
    timeKeys: () => [{ kid: 'k', publicKey: '' }],
    onTime: () => {},
    onState: () => {},
    hubBacksUp: async () => cloud.backsUp,
    connect: (_, { onTime, onOpen, onHeard, onClosed }) => {
      cloud.called.push(seconds())
      let isOver = false
      cloud.say = onHeard
      cloud.drop = () => {
        // The close is told in a later timer, as a socket does it, and never from inside
        // `close()`. `isOver` keeps it to one `onClosed` for a connection, although the link
        // closes it again when it hangs up.
        if (!isOver) clock.after(0, onClosed)
        isOver = true
      }
      clock.after(cloud.answersIn, () => {
        if (cloud.answers === 'drop') cloud.drop()
        if (cloud.answers !== 'welcome' || isOver) return
        onTime(sample)
        onOpen()
      })
      return {
        askTime: () => {
          cloud.asked.push(seconds())
          clock.after(100, () => {
            if (isOver || cloud.answers !== 'welcome') return
            onTime(sample)
            onHeard()
          })
        },
        close: cloud.drop,
      }
    },
    ...more,
  })
  const pass = async (time: number): Promise<void> => {
    // Goes in steps of 100 ms and lets pending promises settle after each. In one big step, the
    // awaited `hubBacksUp` couldn't act before later timers had fired.
    for (const until = seconds() + time; seconds() < until; ) {
      clock.pass(100)
      await new Promise(setImmediate)
    }
  }
  return { link, cloud, pass }
}

test('a PC tries again after 2 seconds, then waits twice as long each time, up to 5 minutes', async () => {
  const { link, cloud, pass } = openLink('drop')
  await pass(60)
  expect([link.state(), cloud.called]).toEqual(['throughHub', []])
  link.roleChanged('alone')
  await pass(1200)
  // Each gap also holds the moment from the call to its drop, about 0.1 seconds, which
  // `Math.floor` takes off. After 256 the doubled wait would be 512, so the limit of 300 holds
  // from there on.
  const waits = cloud.called.slice(1).map((at, index) => Math.floor(at - cloud.called[index]!))
  expect(waits).toEqual([2, 4, 8, 16, 32, 64, 128, 256, 300, 300])
  link.roleChanged('hub')
  await pass(3)
  // The new role ends a wait of 300 seconds: the PC calls at once, is dropped, and calls again
  // after 2 seconds, both within these 3.
  expect(cloud.called.slice(-2).map(at => at >= 1260)).toEqual([true, true])
})

test.each([
  [59, 8],
  [61, 2],
])('after a connection of %i seconds it waits for %i', async (lasted, waits) => {
  const { link, cloud, pass } = openLink('drop')
  link.roleChanged('alone')
  // Two calls fail in this time, with waits of 2 and 4 seconds, so the next wait would be 8. The
  // third call comes after about 6 seconds and is welcomed.
  await pass(5)
  cloud.answers = 'welcome'
  await pass(2)
  expect([link.state(), cloud.called.length]).toEqual(['connected', 3])
  // The connection has been open for about 0.8 seconds already. With 59 it ends below the limit of
  // 60 and the wait of 8 stands; with 61 it has lasted, and the wait is 2 again.
  await pass(lasted - 0.8)
  cloud.drop()
  await pass(waits - 0.5)
  expect(link.state()).toBe('waiting')
  await pass(1)
  expect([link.state(), cloud.called.length]).toEqual(['connected', 4])
})

test('who answers the call and never proves to be the cloud is left after 15 seconds', async () => {
  const { link, cloud, pass } = openLink('nothing')
  link.roleChanged('alone')
  await pass(14.9)
  expect(link.state()).toBe('connecting')
  await pass(0.3)
  expect(link.state()).toBe('waiting')
  await pass(2)
  expect(cloud.called).toHaveLength(2)
})

test('a follower leaves the cloud to its hub for as long as that backs it up', async () => {
  const { link, cloud, pass } = openLink('welcome')
  link.roleChanged('alone')
  await pass(1)
  cloud.backsUp = true
  link.roleChanged('follower')
  await pass(60)
  expect([link.state(), cloud.called]).toEqual(['throughHub', [0]])

  // The turn as hub is needed: `roleChanged` ignores a role that the PC has already, and only a
  // new one starts the 5 seconds of grace afresh.
  link.roleChanged('hub')
  cloud.backsUp = false
  link.roleChanged('follower')
  // The hub is looked at every 2 seconds. At 4 the grace still runs, so the look at 6 is the first
  // that may call the cloud.
  await pass(5.9)
  expect(link.state()).toBe('throughHub')
  await pass(0.3)
  expect(link.state()).toBe('connected')
  cloud.backsUp = true
  // Connected since about 6.1, the PC has been so for 29.9 seconds at the look at 36, which is too
  // short. The look at 38 lets go.
  await pass(29)
  expect(link.state()).toBe('connected')
  await pass(3)
  expect(link.state()).toBe('throughHub')
})

test('the cloud is called once one of its keys is known', async () => {
  const keys: { kid: string; publicKey: string }[] = []
  const { link, cloud, pass } = openLink('welcome', { timeKeys: () => keys })
  link.roleChanged('alone')
  // Without a key there is nothing to wait for, so `tryNow` answers false at once.
  expect([link.state(), await link.tryNow()]).toEqual(['noKeys', false])
  keys.push({ kid: 'k', publicKey: '' })
  link.keysChanged()
  await pass(1)
  expect([link.state(), cloud.called]).toEqual(['connected', [0]])
})

test.each<LanRole>(['alone', 'follower'])(
  'a person who asks before the PC knows that it is %s reaches the cloud',
  async role => {
    const { link, cloud, pass } = openLink('welcome')
    Object.assign(cloud, { backsUp: true, answersIn: 5000 })
    const reached = link.tryNow()
    await pass(1)
    // The welcome takes 5 seconds, so the role comes while the person still waits. That keeps
    // `ownWay` set, and the one call goes on, also for a follower whose hub backs it up.
    link.roleChanged(role)
    await pass(6)
    expect([await reached, link.state(), cloud.called]).toEqual([true, 'connected', [0]])
  },
)

test('a person who asks hears whether the cloud was reached', async () => {
  const { link, cloud, pass } = openLink('drop')
  link.roleChanged('alone')
  await pass(100)
  cloud.answers = 'welcome'
  let reached = link.tryNow()
  await pass(0.2)
  expect(await reached).toBe(true)
  await pass(0.5)
  reached = link.tryNow()
  await pass(1)
  // The welcome counted as an answer 0.6 seconds before this request, so the question waits until
  // 1.1 seconds have passed since then, and is sent only once.
  expect([await reached, cloud.asked.length]).toEqual([true, 1])

  cloud.answers = 'nothing'
  reached = link.tryNow()
  await pass(15.1)
  // No answer within 15 seconds is a no to the person, but doesn't end a connection that is open.
  expect([await reached, link.state()]).toEqual([false, 'connected'])
  reached = link.tryNow()
  cloud.say()
  expect(await reached).toBe(true)
  reached = link.tryNow()
  link.close()
  expect(await reached).toBe(false)
  await pass(600)
  // Six calls failed in the first 100 seconds, the seventh was welcomed, and after `close` there
  // is none.
  expect(cloud.called).toHaveLength(7)
})

test('a follower goes to the cloud itself when a person asks, though its hub backs it up and the line is slow', async () => {
  const { link, cloud, pass } = openLink('nothing')
  cloud.backsUp = true
  link.roleChanged('follower')
  await pass(1)
  let reached = link.tryNow()
  await pass(15.1)
  expect(await reached).toBe(false)
  await pass(2)
  // With the person answered, a look at the hub sets `ownWay` back and cancels the retry before it
  // calls a second time.
  expect([link.state(), cloud.called.length]).toEqual(['throughHub', 1])
  Object.assign(cloud, { answers: 'welcome', answersIn: 5000 })
  reached = link.tryNow()
  await pass(20)
  // While the person waits, the looks at the hub change nothing; afterwards the connection is
  // younger than 30 seconds, so it stays.
  expect([await reached, link.state()]).toEqual([true, 'connected'])
})

test('the cloud is reached over TLS, except on this machine', () => {
  const refused = 'The cloud is reached over TLS only.'
  expect(syncUrlOf('https://cloud.example/shop?a=1#b')).toBe('wss://cloud.example/api/sync')
  expect(syncUrlOf('http://localhost:8080/')).toBe('ws://localhost:8080/api/sync')
  expect(syncUrlOf('http://[::1]:8080')).toBe('ws://[::1]:8080/api/sync')
  // Plain HTTP is refused even within the local network, and the host name must match as a whole,
  // so `localhost.example` doesn't pass for `localhost`.
  for (const url of ['http://192.168.1.9', 'ftp://localhost', 'http://localhost.example']) {
    expect(() => syncUrlOf(url)).toThrow(refused)
  }
})
