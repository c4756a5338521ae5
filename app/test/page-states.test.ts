import { nameOf, openBrowser, openCounterPage, owner, ready } from '@corvessa/testing/counter-page'
import type { Browser } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { DeviceStatus } from '../src/shared/device-setup.ts'
import type { OwnChainView } from '../src/shared/writer-requests.ts'
import { expectUsable, press, scan, WINDOWS } from './counter.ts'

let browser: Browser

beforeAll(async () => {
  browser = await openBrowser()
})
afterAll(() => browser?.close())

const person = (staffMemberId: string, name: string) => ({
  staffMemberId,
  name,
  owner: false,
  roleIds: ['counterStaff'],
  mustChangePin: false,
  lockedUntil: null,
})
const staff = [person('ama', 'Ama Mensah'), person('kofi', 'Kofi Addo'), person('kwame', 'Kwame Owusu')]

test('keys typed while the records open and before the list of staff has come all count, in their order', async () => {
  const recordsOpen = Promise.withResolvers<DeviceStatus>()
  const list = Promise.withResolvers<void>()
  let asked = 0
  let signedIn: unknown
  const page = await openCounterPage(browser, {
    status: recordsOpen.promise,
    answer: async request => {
      const name = nameOf(request)
      if (name === 'staff' && asked++ > 0) await list.promise
      if (request.kind === 'execute') signedIn = request.command
      const answers: Record<string, unknown> = {
        staff,
        roles: [],
        session: null,
        ownChain: { state: 'ok' },
        signIn: { outcome: 'wrongPin', triesLeft: 4 },
      }
      return answers[name]
    },
  })
  await press(page, 'k')
  await page.waitForTimeout(1000) // nothing has come of it, so they type their name from the start
  await press(page, 'kw', 'Enter', '40')
  recordsOpen.resolve(ready)
  await page.getByRole('heading', { name: 'Who’s at the counter?' }).waitFor()
  await press(page, '72', 'Backspace', '1', 'Enter')
  expect(await page.getByRole('button').count()).toBe(0)
  list.resolve()
  await page.getByRole('alert').filter({ hasText: 'Wrong PIN. 4 tries left' }).waitFor()
  expect(signedIn).toEqual({ type: 'signIn', staffMemberId: 'kwame', pin: '4071' })
})

test('whose name isn’t there yet signs in as nobody else, and finds it a moment later', async () => {
  const people = [...staff, person('kof', 'Kof')]
  const signIns: unknown[] = []
  const page = await openCounterPage(browser, {
    status: ready,
    answer: request => {
      if (request.kind === 'execute') signIns.push(request.command)
      const signIn = { outcome: 'wrongPin', triesLeft: 4 }
      return { staff: people, roles: [], session: null, ownChain: { state: 'ok' }, signIn }[nameOf(request)]
    },
  })
  await page.getByRole('button', { name: 'Ama Mensah' }).waitFor()
  for (const name of ['yaa', 'kof yaw']) await press(page, name, 'Enter', '5839', 'Enter')
  people.push(person('yaa', 'Yaa Asantewaa'))
  await page.getByRole('button', { name: 'Yaa Asantewaa' }).waitFor()
  await press(page, 'yaa', 'Enter', '5839', 'Enter')
  await page.getByRole('alert').filter({ hasText: 'Wrong PIN.' }).waitFor()
  expect(signIns).toEqual([{ type: 'signIn', staffMemberId: 'yaa', pin: '5839' }])
})

test('what a scanner types at the sign-in screen is no name and no PIN', async () => {
  const list = Promise.withResolvers<void>()
  let asked = 0
  const signIns: unknown[] = []
  const page = await openCounterPage(browser, {
    status: ready,
    answer: async request => {
      const name = nameOf(request)
      if (name === 'staff' && asked++ > 0) await list.promise
      if (request.kind === 'execute') signIns.push(request.command)
      const signIn = { outcome: 'wrongPin', triesLeft: 4 }
      return { staff, roles: [], session: null, ownChain: { state: 'ok' }, signIn }[name]
    },
  })
  await page.getByRole('heading', { name: 'Who’s at the counter?' }).waitFor()
  await scan(page, '5603101500000')
  list.resolve()
  await page.getByRole('button', { name: 'Ama Mensah' }).waitFor()
  await scan(page, '5603101500000')
  await press(page, 'kof', 'Enter', '58')
  await scan(page, '5603101500000')
  await press(page, '39', 'Enter')
  await page.getByRole('alert').filter({ hasText: 'Wrong PIN.' }).waitFor()
  await page.keyboard.insertText('58-39-12') // as pasting does
  await press(page, 'Enter')
  await expect
    .poll(() => signIns)
    .toEqual(['5839', '583912'].map(pin => ({ type: 'signIn', staffMemberId: 'kofi', pin })))
})

test('nobody waits out the day by which the clock was set back during a lockout', async () => {
  const lockedUntil = Date.now() + 300_000
  const page = await openCounterPage(browser, {
    status: ready,
    answer: request => {
      const people = staff.map(one => (one.staffMemberId === 'kofi' ? { ...one, lockedUntil } : one))
      return { staff: people, roles: [], session: null, ownChain: { state: 'ok' } }[nameOf(request)]
    },
  })
  await page.getByRole('button', { name: 'Kofi Addo' }).click()
  await page.getByText(/^Unlocks in [45]:\d\d$/).waitFor()
  await page.clock.setSystemTime(Date.now() - 86_400_000)
  await page.getByRole('group', { name: 'Keypad' }).waitFor()
  expect(await page.getByText(/Locked until|Unlocks in/).count()).toBe(0)
})

test("a lockout ends by the pharmacy's time, also on a PC whose clock is a day behind", async () => {
  const now = Date.now() + 86_400_000
  const page = await openCounterPage(browser, {
    status: ready,
    answer: request => {
      const people = staff.map(one => ({ ...one, lockedUntil: now + 300_000 }))
      return { staff: people, roles: [], session: null, ownChain: { state: 'ok' }, time: { now } }[nameOf(request)]
    },
  })
  await page.getByRole('button', { name: 'Kofi Addo' }).click()
  await page.getByText(/^Unlocks in [45]:\d\d$/).waitFor()
})

test('the number keys stay in sight and in their place, whoever signs in and whatever is said', async () => {
  const long = person('nana', 'Nanaakuawilhelminaserwaabonsuopokuagyemangprempeh')
  const page = await openCounterPage(browser, {
    status: ready,
    answer: request => {
      const oneTime = request.kind === 'execute' && 'pin' in request.command && request.command.pin === '5839'
      const signIn = oneTime ? { outcome: 'signedIn', mustChangePin: true } : { outcome: 'wrongPin', triesLeft: 4 }
      return { staff: [...staff, long], roles: [], session: null, ownChain: { state: 'ok' }, signIn }[nameOf(request)]
    },
  })
  await page.getByRole('button', { name: long.name }).waitFor()
  const places = () =>
    page
      .getByRole('group', { name: 'Keypad' })
      .getByRole('button')
      .evaluateAll(keys => keys.map(key => key.getBoundingClientRect().toJSON()))
  for (const { width, height } of WINDOWS) {
    await page.setViewportSize({ width, height })
    await press(page, 'kof', 'Enter')
    const before = await places()
    expect(before).toHaveLength(12)
    for (const { right, bottom } of before) expect([right < width, bottom < height]).toEqual([true, true])
    await press(page, 'Escape', 'nan', 'Enter', '123456', 'Enter')
    await page.getByRole('alert').filter({ hasText: 'Wrong PIN.' }).waitFor()
    expect(await places()).toEqual(before)

    await press(page, 'Escape', 'kof', 'Enter', '5839', 'Enter')
    await page.getByRole('heading', { name: 'Choose your own PIN' }).waitFor()
    const choosing = await places()
    await press(page, '7305', 'Enter')
    await page.getByRole('heading', { name: 'Type your new PIN again' }).waitFor()
    const again = await places()
    expect(again.map(({ left, top }) => [left, top])).toEqual(choosing.map(({ left, top }) => [left, top]))
    for (const { bottom } of [...choosing, ...again]) expect(bottom).toBeLessThan(height)
    await press(page, 'Escape')
  }
})

test.each([
  ['starts the page', `addEventListener('DOMContentLoaded', busy)`],
  [
    'draws the names',
    `const { call } = corvessaWriter
    corvessaWriter.call = async request => {
      const answer = await call(request)
      if (request.query?.type === 'roles') busy()
      return answer
    }`,
  ],
])('a key pressed while a slow PC still %s counts too', async (_, slow) => {
  const page = await openCounterPage(browser, {
    status: ready,
    answer: request => ({ staff, roles: [], session: null, ownChain: { state: 'ok' } })[nameOf(request)],
  })
  await page.addInitScript(`
    const busy = () => {
      console.log('busy')
      for (const until = performance.now() + 600; performance.now() < until; );
    }
    ${slow}
  `)
  const busy = page.waitForEvent('console')
  const loaded = page.reload()
  await busy
  await press(page, 'k')
  await loaded
  await page.locator(':focus').getByText('Kofi Addo').waitFor()
})

test('a list of staff that could not be read is asked for again', async () => {
  let asked = 0
  const page = await openCounterPage(browser, {
    status: ready,
    answer: request => {
      const name = nameOf(request)
      if (name === 'staff' && ++asked === 2) throw new Error('Corvessa is updating.')
      return { staff, roles: [], session: null, ownChain: { state: 'ok' } }[name]
    },
  })
  await page.getByRole('alert').filter({ hasText: 'The names couldn’t be read.' }).waitFor()
  await page.getByRole('button', { name: 'Kofi Addo' }).waitFor()
})

test('who signed in while the writer could not say so is asked again', async () => {
  let signedIn = false
  let asked = 0
  const page = await openCounterPage(browser, {
    status: ready,
    answer: request => {
      const name = nameOf(request)
      if (name === 'signIn') signedIn = true
      if (name === 'session' && signedIn && ++asked === 1) throw new Error('Corvessa is updating.')
      const answers: Record<string, unknown> = {
        staff,
        roles: [],
        session: signedIn ? owner : null,
        ownChain: { state: 'ok' },
        signIn: { outcome: 'signedIn', mustChangePin: false },
      }
      return answers[name]
    },
  })
  await page.getByRole('button', { name: 'Kofi Addo' }).waitFor()
  await press(page, 'kof', 'Enter', '4071', 'Enter')
  await page.getByText('Pick your name to sign in.').waitFor()
  await press(page, 'kof', 'Enter', '4071', 'Enter')
  await page.getByRole('heading', { name: 'Open the till' }).waitFor()
})

test('a registered PC waits for its staff, and then asks who is there', async () => {
  let arrived = false
  let others: object[] = []
  const page = await openCounterPage(browser, {
    status: ready,
    answer: request =>
      ({
        staff: arrived ? staff : [],
        roles: [],
        session: null,
        ownChain: { state: 'checking' },
        joining: { done: 40, of: 200, isDiskFull: false },
        pcs: { registered: true, pcs: [{ thisPc: true, on: true }, ...others], retired: [], checkedAt: 0 },
      })[nameOf(request)],
  })
  await page.getByRole('heading', { name: 'This PC is registered' }).waitFor()
  await page.getByText('Signing in may take a few seconds while it does.').waitFor()
  await expectUsable(page)

  await page.clock.install()
  await page.reload()
  const alone = page.getByText('None of the Pharmacy’s other PCs can be reached.')
  await page.getByRole('progressbar').waitFor()
  expect(await alone.count()).toBe(0)
  await page.clock.fastForward(10_000)
  await alone.waitFor()
  await expectUsable(page)
  others = [{ thisPc: false, on: true }]
  await page.clock.fastForward(10_000)
  await alone.waitFor({ state: 'detached' })
  arrived = true
  await page.clock.fastForward(10_000)
  await page.getByRole('button', { name: 'Ama Mensah' }).waitFor()
})

test('a PC that lacks records of its own says so in place of everything, until they are back', async () => {
  let ownChain: OwnChainView = { state: 'behind', have: 11, need: 1250, by: 'mark', contact: false }
  const page = await openCounterPage(browser, {
    status: ready,
    answer: request =>
      ({
        staff,
        roles: [],
        session: null,
        ownChain,
        ownChainConnect: { reached: false },
        pcs: { registered: true, pcs: [{}], retired: [], checkedAt: 0 },
      })[nameOf(request)],
  })
  await page.getByText('1,239 records still to come back').waitFor()
  await expectUsable(page)
  await press(page, 'Enter')
  await page.getByText('Couldn’t reach Corvessa online.').waitFor()

  ownChain = { ...ownChain, need: 12, contact: true }
  await page.getByText('1 record still to come back').waitFor()
  await page.getByRole('button', { name: 'Try to connect' }).waitFor({ state: 'detached' })
  ownChain = { state: 'split', at: null }
  await page.getByRole('heading', { name: 'This PC’s records no longer match the other PCs’' }).waitFor()
  await expectUsable(page)
  ownChain = { state: 'ok' }
  await page.getByRole('button', { name: 'Ama Mensah' }).waitFor()
})

test('an Owner from signing up proves who they are before they choose a PIN', async () => {
  const recordsOpen = Promise.withResolvers<DeviceStatus>()
  const page = await openCounterPage(browser, {
    status: recordsOpen.promise,
    answer: request => ({ staff: [], session: null, ownChain: { state: 'ok' } })[nameOf(request)],
  })
  await press(page, 'Enter') // the form isn't there yet
  recordsOpen.resolve({
    kind: 'ready',
    registered: true,
    ownerToSetUp: { name: 'Ama Mensah', signInFirst: true },
  })
  await page.getByRole('heading', { name: 'Sign in as the Owner' }).waitFor()
  await expectUsable(page)
  await page.getByRole('alert').filter({ hasText: 'Type your email and password.' }).waitFor()
  await press(page, 'ama@example.com', 'Tab', 'a long password', 'Enter')
  await page.getByRole('heading', { name: 'Choose your counter PIN' }).waitFor()
  await expectUsable(page)
})

test('a badge says what waits now, whatever an earlier question is answered late', async () => {
  const early = Promise.withResolvers<void>()
  let asked = 0
  const page = await openCounterPage(browser, {
    status: ready,
    answer: async request => {
      const isBadge = request.kind === 'query' && 'of' in request.query && request.query.of === 'pricesToReview'
      if (!isBadge) return { session: owner, ownChain: { state: 'ok' } }[nameOf(request)]
      if (asked++ > 0) return 1
      await early.promise
      return 7
    },
  })
  await page.getByRole('heading', { name: 'Open the till' }).waitFor()
  await press(page, 'Control+4')
  early.resolve()
  await page.getByRole('tab', { name: 'Prices to review, 1 price to review' }).waitFor()
  await press(page, 'Control+1')
  await page.getByRole('button', { name: 'Stock, 1 price to review' }).waitFor()
  await expectUsable(page)
})

test('tabs that the window has no room for stand in a menu, worked by keyboard', async () => {
  const page = await openCounterPage(browser, {
    status: ready,
    answer: request => ({ session: owner, ownChain: { state: 'ok' } })[nameOf(request)],
  })
  const tabs = page.getByRole('navigation').getByRole('button')
  const more = page.getByRole('button', { name: /^More/ })
  await page.getByRole('heading', { name: 'Open the till' }).waitFor()
  await expect.poll(() => tabs.count()).toBe(6)

  await page.setViewportSize({ width: 720, height: 480 })
  await more.waitFor()
  await expectUsable(page)
  await more.focus()
  await press(page, 'Enter', 'ArrowUp')
  await expectUsable(page)
  await press(page, 'Enter')
  await page.getByRole('heading', { name: 'Staff', exact: true }).waitFor()
  expect(await more.getAttribute('aria-label')).toBe('More: Manage')

  await more.focus()
  await press(page, 'Enter', 'Escape')
  expect(await page.getByRole('menu').count()).toBe(0)
  expect(await more.evaluate(button => button.matches(':focus'))).toBe(true)

  await press(page, 'Enter', 'Control+4', 'Control+6')
  await page.getByRole('heading', { name: 'Staff', exact: true }).waitFor()
  expect(await page.getByRole('menu').count()).toBe(0)

  await page.setViewportSize({ width: 1366, height: 696 })
  await more.waitFor({ state: 'detached' })
  await expect.poll(() => tabs.count()).toBe(6)
})
