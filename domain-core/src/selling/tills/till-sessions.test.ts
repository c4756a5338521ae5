/*
 * Runs the till commands and queries on whole PCs, from opening with a float to the blind count,
 * and checks both the answers and the exceptions that a close leaves behind. Some tests act
 * through signed-in staff and pass entries between PCs with exchange. Others build raw entries
 * with opens and closes and have one PC hear them in differing orders, where the same till must
 * result. The helpers flags and sessionsAt read the tables directly. Tests share no PC: each opens
 * its own and closes it at the end.
 */
import {
  checkedWith,
  exchange,
  hearInEveryOrder,
  openCloudKey,
  openPc,
  openStaffedPcs,
  openTill,
  type PharmacyPc,
  sell,
  staffPcs,
  stockShelves,
} from '@corvessa/testing'
import { expect, test } from 'vitest'

/**
 * Limited to three kinds, so that others, such as momoReferencesMissing, don't disturb the
 * expected lists. As toMatchObject also compares the length of an array, one exception too many
 * fails a test just as a missing one does.
 */
const flags = ({ db }: PharmacyPc) =>
  db
    .selectFrom('exceptions')
    .select(['kind', 'staff_member_id', 'by', 'amount', 'count', 'detail'])
    .where('kind', 'in', ['tillVariance', 'tillClosedTwice', 'actionAfterRemoval'])
    .orderBy('position')
    .execute()

test('a till is opened once, counted blind by whoever has it next, and told about whoever opened it', async () => {
  const [pc] = await openStaffedPcs('a')
  const { core, people } = pc
  await pc.signIn('seller')
  // A negative float is refused before any transaction starts. The float of 0 further down is a
  // valid sum, so that command gets as far as the transaction and is refused there because a till
  // is open.
  await expect(core.execute({ type: 'openTillSession', openingFloat: -1 })).rejects.toMatchObject({
    code: 'invalidAmount',
  })
  const { tillSessionId } = await core.execute({ type: 'openTillSession', openingFloat: 5000 })
  await expect(core.execute({ type: 'openTillSession', openingFloat: 0 })).rejects.toMatchObject({
    code: 'tillSessionAlreadyOpen',
  })

  await pc.signIn('manager')
  // An exact match on purpose: were expectedCash or any takings added to this answer, the next
  // cashier would know the sum before counting, and this would fail. The viewer isn't the opener
  // here, yet handoverDue is false, as the pharmacy doesn't split its tills yet.
  expect(await core.query({ type: 'tillSession' })).toEqual({
    tillSessionId,
    openedAt: pc.clock.now,
    openedBy: people.seller.staffMemberId,
    openedByName: 'Esi Owusu',
    openingFloat: 5000,
    saleCount: 0,
    handoverDue: false,
  })
  await pc.signIn('owner')
  await core.execute({ type: 'setPharmacySettings', splitTillAtHandover: true })
  // Both conditions of handoverDue now hold: the setting is on, and the owner is not the seller
  // who opened the till.
  expect(await core.query({ type: 'tillSession' })).toMatchObject({ handoverDue: true })

  // The notes make 1 × 1000 + 1 × 2000, and with 50 in coins that is 3050. The row with a count of
  // 0 and the rising order are there to be tidied: the recorded entry below has no 200 row and
  // starts with the largest note.
  const count = {
    notes: [
      { note: 200, count: 0 },
      { note: 1000, count: 1 },
      { note: 2000, count: 1 },
    ],
    coins: 50,
  }
  const closed = await core.execute({ type: 'closeTillSession', countedCash: 3050, count })
  // Nothing was sold, so the till should hold its float: 3050 − 5000 = −1950.
  expect(closed).toMatchObject({ tillSessionId, openingFloat: 5000, expectedCash: 5000, variance: -1950 })
  expect((await core.query({ type: 'entries' })).at(-1)!.payload).toMatchObject({
    count: {
      notes: [
        { note: 2000, count: 1 },
        { note: 1000, count: 1 },
      ],
      coins: 50,
    },
  })
  // The shortage goes against the seller, who opened the till, while "by" names the owner, who
  // counted it.
  expect(await flags(pc)).toMatchObject([
    { staff_member_id: people.seller.staffMemberId, by: people.owner.staffMemberId, amount: -1950 },
  ])
  // Closing one's own PC's till signs out whoever counted it. The two till queries after this
  // still answer, since neither asks for a signed-in person unless a retired PC is named.
  expect(await core.query({ type: 'session' })).toBeNull()
  expect(await core.query({ type: 'tillSession' })).toBeNull()
  expect(await core.query({ type: 'lastTillClose' })).toMatchObject({ closedByName: 'Ama Mensah', countedCash: 3050 })
  await pc.close()
})

test('a count is refused unless its notes are of the currency, stand there once, and make the total', async () => {
  const [pc] = await openStaffedPcs('a')
  await pc.core.execute({ type: 'openTillSession', openingFloat: 0 })
  const note = { note: 100, count: 2 }
  // Each case breaks one rule: a fraction, a sum above the ceiling, missing coins, a note listed
  // twice, a note that the currency lacks, and a wrong total. The others add up, so the total
  // can't be what refuses them: twice 2 × 100 does make 400, and 1 × 50 makes 50. In the last case
  // the notes make 200, not 201.
  for (const bad of [
    { countedCash: 1.5 },
    { countedCash: 1e15 },
    { countedCash: 200, count: { notes: [note] } },
    { countedCash: 400, count: { notes: [note, note], coins: 0 } },
    { countedCash: 50, count: { notes: [{ note: 50, count: 1 }], coins: 0 } },
    { countedCash: 201, count: { notes: [note], coins: 0 } },
  ]) {
    const closing = pc.core.execute({ type: 'closeTillSession', ...bad } as never)
    await expect(closing, JSON.stringify(bad)).rejects.toMatchObject({ code: 'invalidCashCount' })
  }
  // Still finds the till open, so the refused counts closed nothing. A count without notes is fine
  // as long as the coins make the total.
  await pc.core.execute({ type: 'closeTillSession', countedCash: 70, count: { notes: [], coins: 70 } })
  await pc.close()
})

test('whoever opens a till sees what was counted last, though the clock was a day ahead at an earlier close', async () => {
  const [pc] = await openStaffedPcs('a')
  // The first close is stamped a day and a minute after the start, the second only two minutes
  // after it. Ordering by closing time would answer 100; ordering by the position of the opening
  // answers 200.
  for (const [countedCash, ahead] of [
    [100, 86_400_000],
    [200, 0],
  ] as const) {
    await openTill(pc)
    pc.clock.now += 60_000 + ahead
    await pc.core.execute({ type: 'closeTillSession', countedCash })
    pc.clock.now -= ahead
    // The close signed everyone out, and the next round needs somebody to open the till.
    await pc.signIn('owner')
  }
  expect(await pc.core.query({ type: 'lastTillClose' })).toMatchObject({ countedCash: 200 })
  await pc.close()
})

test('a till that closes without some MoMo References says so once; what it should hold is what was kept in cash', async () => {
  const [pc] = await openStaffedPcs('a')
  const [soap] = await stockShelves(pc, ['Soap'])
  await openTill(pc, 1000)
  const two = [{ ...soap, quantity: 2 }]
  // Two soaps cost 1000. Of the 500 tendered 300 is kept, and the MoMo payment without an amount
  // takes the remaining 700.
  await sell(pc, two, { payments: [{ method: 'cash', amount: 300, tendered: 500 }, { method: 'momo' }] })
  await sell(pc, two, { payments: [{ method: 'momo', reference: '77' }] })
  expect(await pc.core.query({ type: 'momoPaymentsMissingReference' })).toMatchObject([{ amount: 700 }])
  // Expected is the float of 1000 plus the 300 kept in cash. Counting the 500 tendered, or any
  // MoMo money, would leave a variance. The second sale has its reference, so just one payment of
  // 700 is reported.
  const closed = await pc.core.execute({ type: 'closeTillSession', countedCash: 1300 })
  expect(closed).toMatchObject({ cashSales: 300, variance: 0, momoReferencesMissing: { count: 1, amount: 700 } })
  await pc.close()
})

test('a till closes however many MoMo payments lack their reference', async () => {
  const [pc] = await openStaffedPcs('a')
  const [soap] = await stockShelves(pc, ['Soap'])
  await openTill(pc, 0)
  await sell(pc, [{ ...soap, quantity: 1 }], { payments: [{ method: 'momo' }] })
  const [payment] = await pc.db.selectFrom('sale_payments').selectAll().execute()
  // Copies the one real payment under new ids, which is much quicker than 23,000 sales and gives
  // 23,001 payments with the original.
  for (let from = 0; from < 23_000; from += 1000) {
    const more = Array.from({ length: 1000 }, (_, place) => ({ ...payment!, id: `${payment!.id} ${from + place}` }))
    await pc.db.insertInto('sale_payments').values(more).execute()
  }
  const { momoReferencesMissing } = await pc.core.execute({ type: 'closeTillSession', countedCash: 0 })
  expect(momoReferencesMissing).toEqual({ count: 23_001, amount: 23_001 * 500 })
  await pc.signIn('owner')
  // An entry lists at most 5000 payments, so the close writes five: four full ones and one of
  // 3001. That is why the counts are added up here instead of expecting a single row.
  const { rows } = await pc.core.query({ type: 'exceptions', kind: 'momoReferencesMissing' })
  expect(rows.reduce((sum, { count }) => sum + (count ?? 0), 0)).toBe(23_001)
  await pc.close()
})

test("a retired PC's till is counted from another, whose own till and sign-in stay as they are", async () => {
  const cloud = openCloudKey()
  const timeProofs = checkedWith(new Set([cloud]))
  const [a, b] = await staffPcs(await openPc('a', { timeProofs }), await openPc('b', { timeProofs }))
  // The role holds receiveAlerts and nothing else. That is the permission which closeTillSession
  // asks for when a retired PC is named, in place of sell.
  const { roleId } = await a.core.execute({ type: 'defineRole', name: 'Auditor', permissions: ['receiveAlerts'] })
  await a.core.execute({ type: 'setStaffRoles', staffMemberId: a.people.seller.staffMemberId, roleIds: [roleId] })
  await b.core.execute({ type: 'openTillSession', openingFloat: 700 })
  const own = await a.core.execute({ type: 'openTillSession', openingFloat: 100 })
  await exchange(a, b)

  const retiredDeviceId = b.core.device.id
  const count = { type: 'closeTillSession', countedCash: 700, retiredDeviceId } as const
  await a.signIn('seller')
  // PC a already knows of b's open till through the exchange, so what is missing is the retirement
  // alone.
  await expect(a.core.execute(count)).rejects.toMatchObject({ code: 'notRetired' })
  const { pharmacyId } = a.core.device
  const statement = { pharmacyId, deviceId: retiredDeviceId, retiredAt: a.clock.now, replacedBy: null, held: null }
  await a.core.recordRetirements([cloud.retirement({ ...statement, reason: 'lost', dataLoss: false, by: null })])
  expect(await a.core.query({ type: 'tillSession', retiredDeviceId })).toMatchObject({ openingFloat: 700 })
  expect(await a.core.execute(count)).toMatchObject({ variance: 0 })
  // Counting for a retired PC skips the sign-out, and a's own till stays open under its own id.
  expect(await a.core.query({ type: 'session' })).not.toBeNull()
  expect(await a.core.query({ type: 'tillSession' })).toMatchObject(own)
  // The same count again finds no open till and writes no entry. With a variance of 0 the first
  // left no exception either, hence the empty list.
  await expect(a.core.execute(count)).rejects.toMatchObject({ code: 'noOpenTillSession' })
  expect(await flags(a)).toEqual([])
  for (const pc of [a, b]) await pc.close()
})

/**
 * The till id is the same whichever PC the entry is said to come from, so tests can have several
 * PCs use one id.
 */
const opens = (staffMemberId: string) => ({
  type: 'tillSessionOpened',
  version: 1,
  payload: { tillSessionId: 'till', staffMemberId, openingFloat: 100 },
})
/**
 * The variance follows from the float of 100: a count of 80 gives −20. Pass retiredDeviceId in
 * "more" for a close that names another PC's till.
 */
const closes = (staffMemberId: string, countedCash: number, more: object = {}) => ({
  type: 'tillSessionClosed',
  version: 4,
  payload: {
    tillSessionId: 'till',
    staffMemberId,
    countedCash,
    variance: countedCash - 100,
    openedBy: 'ama',
    openingFloat: 100,
    cashSales: 0,
    expectedCash: 100,
    count: null,
    ...more,
  },
})
const sessionsAt = ({ db }: PharmacyPc) => db.selectFrom('till_sessions').selectAll().orderBy('device_id').execute()

test('of the closes of a retired PC’s till the first by position stands, in whatever order all is heard', async () => {
  const cloud = openCloudKey()
  const pc = await openPc('a', { timeProofs: checkedWith([cloud]) })
  const { pharmacyId } = pc.core.device
  const retiredAt = Date.UTC(2026, 8, 1, 8, 6)
  const statement = { pharmacyId, deviceId: 'a', retiredAt, replacedBy: null, held: null, dataLoss: false, by: null }
  const retirement = cloud.retirement({ ...statement, reason: 'lost' })
  const retires = { type: 'deviceRetired', version: 1, payload: { retirement } }
  await hearInEveryOrder(
    pc,
    [
      { pc: 'a', at: 0, does: opens('ama') },
      { pc: 'b', at: 7, does: retires },
      { pc: 'd', at: 4, does: retires },
      { pc: 'c', at: 5, does: closes('yaw', 80, { retiredDeviceId: 'a' }) },
      { pc: 'c', at: 9, does: closes('kofi', 70) },
      { pc: 'b', at: 8, does: closes('esi', 90) },
    ],
    async order => {
      // By position yaw's close at 5 comes before esi's at 8 and kofi's at 9, so it stands even
      // when it is heard last: 80 − 100 = −20.
      expect(await sessionsAt(pc), order).toMatchObject([
        { device_id: 'a', opened_by: 'ama', closed_by: 'yaw', variance: -20 },
      ])
      // The later closes would differ by −10 and −30, but no variance of theirs is expected. One
      // tillClosedTwice stands for them, with esi's 90 as its amount and the 80 that counts as its
      // detail.
      expect(await flags(pc), order).toMatchObject([
        { kind: 'tillVariance', staff_member_id: 'ama', by: 'yaw', amount: -20 },
        { kind: 'tillClosedTwice', staff_member_id: 'esi', by: 'yaw', amount: 90, count: 2, detail: '80' },
      ])
    },
  )
  await pc.close()
})

test.each([
  { counted: 'after', later: 1000 },
  { counted: 'before, by a slow clock,', later: -60_000 },
])(
  "a retired PC's till is counted once, $counted the retirement that a PC with a fast clock recorded",
  async ({ later }) => {
    const cloud = openCloudKey()
    const timeProofs = checkedWith([cloud])
    const [a, b, fast] = await staffPcs(
      await openPc('a', { timeProofs }),
      await openPc('b', { timeProofs }),
      await openPc('f', { timeProofs }),
    )
    await b.core.execute({ type: 'openTillSession', openingFloat: 700 })
    // The fast PC writes an entry while its clock is a day ahead, and is set back to a's time
    // before it records the retirement.
    fast.clock.now += 86_400_000
    await fast.core.execute({ type: 'openTillSession', openingFloat: 0 })
    fast.clock.now = a.clock.now
    const { id: retiredDeviceId, pharmacyId } = b.core.device
    const statement = { pharmacyId, deviceId: retiredDeviceId, retiredAt: a.clock.now, replacedBy: null, held: null }
    await fast.core.recordRetirements([cloud.retirement({ ...statement, reason: 'lost', dataLoss: false, by: null })])
    // Without this exchange PC a would know neither b's till nor its retirement, and would refuse
    // the count.
    await exchange(a, b, fast)
    a.clock.now += later
    await a.core.execute({ type: 'closeTillSession', countedCash: 700, retiredDeviceId })
    await exchange(a, b, fast)
    // Null means more than a closed till: had a PC not heard of the retirement, this query would
    // be refused with notRetired.
    for (const pc of [a, fast]) expect(await pc.core.query({ type: 'tillSession', retiredDeviceId })).toBeNull()
    for (const pc of [a, b, fast]) await pc.close()
  },
)

test('a PC in use keeps its till, whatever another PC says of one with the same id', async () => {
  const pc = await openPc()
  await hearInEveryOrder(
    pc,
    [
      { pc: 'c', at: 1, does: opens('kofi') },
      { pc: 'b', at: 2, does: opens('esi') },
      { pc: 'b', at: 3, does: closes('esi', 90) },
      { pc: 'a', at: 4, does: closes('yaw', 0) },
    ],
    async order => {
      // A till is keyed by id and PC together, so b and c each have their own "till". The close by
      // b ends b's till; the one by yaw on PC a names no retired PC and leaves c's open.
      expect(await sessionsAt(pc), order).toMatchObject([
        { device_id: 'b', opened_by: 'esi', closed_by: 'esi' },
        { device_id: 'c', opened_by: 'kofi', closed_by: null },
      ])
      // The close that another PC recorded raises its exception all the same.
      expect(await flags(pc), order).toMatchObject([{ by: 'esi' }, { by: 'yaw', amount: -100 }])
    },
  )
  await pc.close()
})

test('what another PC says that it paid out of this till, or took into it, changes nothing about its cash', async () => {
  const [pc, other] = await openStaffedPcs('a', 'b')
  const { tillSessionId } = await pc.core.execute({ type: 'openTillSession', openingFloat: 700 })
  const account = await pc.core.execute({ type: 'addCreditAccount', name: 'Hill Top Clinic' })
  const by = pc.people.owner.staffMemberId
  const approval = { approvalId: 'x', requestedBy: by, approvedBy: by, approvedAt: 1, reason: 'other', note: 'Lunch' }
  // Writes the entries straight into the other PC's log, both naming this PC's till, without going
  // through commands.
  await other.write(async (_, add) => {
    await add('cashPayout', { payoutId: 'p', tillSessionId, amount: 50, approval })
    const paid = { amount: 30, method: 'cash', reference: null, by } as const
    await add('repayment', { repaymentId: 'r', ...account, tillSessionId, ...paid })
  })
  await exchange(pc, other)
  // Were the two entries counted, the till should hold 700 + 30 − 50 = 680 and the variance would
  // be 20. The takings leave them out because another PC recorded them.
  expect(await pc.core.execute({ type: 'closeTillSession', countedCash: 700 })).toMatchObject({ variance: 0 })
  for (const { close } of [pc, other]) await close()
})

test('where tills are split at handovers, whoever opened one sells on', async () => {
  const [pc] = await openStaffedPcs('a')
  const [soap] = await stockShelves(pc, ['Soap'])
  await pc.core.execute({ type: 'setPharmacySettings', splitTillAtHandover: true })
  await openTill(pc)
  await sell(pc, [{ ...soap, quantity: 1 }])
  await pc.signIn('manager')
  // The till is open and the opener has just sold from it, so the refusal comes from the change of
  // person alone.
  await expect(sell(pc, [{ ...soap, quantity: 1 }])).rejects.toMatchObject({ code: 'tillHandoverDue' })
  await pc.close()
})
