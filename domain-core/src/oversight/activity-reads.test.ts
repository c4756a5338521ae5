/*
 * Tries the activity log end to end: PCs opened with the testing helpers sell, take stock and add
 * credit accounts, and `core.query` then asks what the log tells of it. Every test opens PCs of
 * its own and closes them at the end. Who is signed in and what the clock says are state that
 * later steps of a test build on. Where an answer can't be written out, it is compared with
 * another reading of the same lines: before they were copied, as one whole page, or after the
 * projections were rebuilt.
 */
import { bring, exchange, openPc, openStaffedPcs, openTill, sell, stockShelves } from '@corvessa/testing'
import { sql } from 'kysely'
import { expect, test } from 'vitest'
import { activity } from './activity.ts'
import type { ActivityQuestion } from './activity-reads.ts'

test('the log tells who did what, by the names of today, and finds it by any of them', async () => {
  const [a, b] = await openStaffedPcs('a', 'b')
  const { core, people } = a
  const ask = (question: ActivityQuestion) => core.query({ type: 'activity', ...question })
  const lines = async (question: ActivityQuestion) =>
    (await ask({ order: 'oldest', ...question })).rows.map(({ entryType, staffName }) => `${entryType} ${staffName}`)
  const only = async (question: ActivityQuestion) => (await ask(question)).rows[0]

  const [soap] = await stockShelves(a, ['Ɔpoku Soap'])
  const { productId } = (await core.query({ type: 'searchProducts', text: 'soap' }))[0]!
  await core.execute({ type: 'linkBarcode', productId, packLevel: 'strip', gtin: '4006381333931' })
  await core.execute({ type: 'setTaxRegistration', vatRegistered: false, from: '2026-09-01', tin: null })
  const { creditAccountId } = await core.execute({ type: 'addCreditAccount', name: 'Clinic' })
  await core.execute({ type: 'changeCreditAccount', creditAccountId, name: 'Ridge Clinic' })
  await a.signIn('seller')
  await openTill(a)
  const action = { kind: 'priceChange', ...soap, unitPrice: 450 } as const
  const approvalId = await a.approve(action)
  await sell(a, [{ ...soap, quantity: 2, priceChange: { unitPrice: 450, approvalId } }])
  const { saleId } = await sell(a, [{ ...soap, quantity: 1 }], { payments: [{ method: 'momo', reference: 'Ref "7"' }] })
  // Has no reference, so closing the till raises the exception from which `paymentId` is taken
  // below.
  await sell(a, [{ ...soap, quantity: 1 }], { payments: [{ method: 'momo' }] })
  await core.execute({ type: 'closeTillSession', countedCash: 10_900 })
  await a.signIn('owner')
  const [close] = (await core.query({ type: 'exceptions', kind: 'momoReferencesMissing' })).rows
  const { paymentId } = close!.momoPayments![0]!
  await core.execute({ type: 'addMomoReference', paymentId, reference: 'Late 9' })
  // This entry must leave no line in the log, which is checked further down.
  await core.noteClockChange({ change: 'drift', by: 60_000, source: 'cloud' })

  // A payment's line shows the seller and the receipt number of its sale.
  const paid = await only({ text: 'REF "7"' })
  const { receiptNumber } = await core.query({ type: 'sale', saleId })
  expect(paid).toMatchObject({ entryType: 'salePayment', staffName: 'Esi Owusu', receiptNumber, note: 'Ref "7"' })
  expect(await lines({ text: receiptNumber })).toEqual(['sale Esi Owusu', 'salePayment Esi Owusu'])
  expect(await lines({ staffMemberId: people.seller.staffMemberId, text: 'mo' })).toHaveLength(2)
  // A search for the seller also finds what others added to the sale.
  expect(await lines({ text: 'esi late' })).toEqual(['momoReferenceAdded Ama Mensah'])
  expect(await only({ text: 'late' })).toMatchObject({ exceptionEntryId: close!.entryId, subject: 'Late 9' })

  // Linked as 13 digits and noted as 14 with a leading zero, the barcode must still be found by
  // the 13.
  expect(await only({ text: '4006381333931' })).toMatchObject({
    activityType: 'stock',
    subject: 'Ɔpoku Soap',
    note: '04006381333931 · strip',
  })
  expect(await only({ text: 'notvat' })).toMatchObject({ subject: null, note: 'notVatRegistered 2026-09-01' })
  // The seller who was signed in counts as the doer, and the owner only as the approver.
  expect(await only({ activityType: 'approval' })).toMatchObject({
    subject: 'priceChange',
    amount: 450,
    staffName: 'Esi Owusu',
    approvedByName: 'Ama Mensah',
  })
  // SQLite by itself folds the case of ASCII letters only, so a name that begins with Ɔ shows
  // whether the search folds the others too.
  expect(await lines({ text: 'ɔPOKU' })).toEqual(await lines({ text: 'Ɔp' }))
  expect((await lines({ text: 'ɔpoku', activityType: 'approval' })).length).toBe(1)
  // The account was still called Clinic when it was added, yet that line is found by the new name
  // as well.
  expect(await lines({ text: 'ridge' })).toEqual(['creditAccountAdded Ama Mensah', 'creditAccountChanged Ama Mensah'])
  // A wildcard, a NUL with a quote, and 500,000 characters must each find nothing, without an
  // error from the database.
  for (const text of ['ridge%', 'ridge\0"', 'ridge'.repeat(100_000)]) expect(await lines({ text })).toEqual([])

  await core.rebuildProjections()
  expect(await lines({ text: receiptNumber })).toEqual(['sale Esi Owusu', 'salePayment Esi Owusu'])
  const all = await ask({ limit: 1000 })
  expect(all.rows).toHaveLength(all.total)
  expect(all.rows.map(row => row.entryType)).not.toContain('clockChanged')
  // Newest first, nothing follows a position as low as '0'. The page is empty, but `total` still
  // counts the whole log and not what is left of it.
  expect(await ask({ after: JSON.stringify(['0']) })).toEqual({ rows: [], next: null, total: all.total })

  await b.signIn('owner')
  await exchange(a, b)
  // Asked on b, which has sold nothing and so has no receipt prefix.
  expect(await b.core.query({ type: 'activityDevices' })).toEqual([
    { deviceId: b.core.device.id, thisDevice: true, receiptPrefix: null, name: null },
    { deviceId: core.device.id, thisDevice: false, receiptPrefix: receiptNumber.split('-')[0], name: null },
  ])
  // Null is refused for the type of activity, where only leaving it out means all types. The page
  // '[1]' is valid JSON, but holds a number where a position is text.
  for (const [question, message] of [
    [{ activityType: null }, 'No such type of activity.'],
    [{ staffMemberId: 7 }, 'A Staff Member is text.'],
    [{ after: '[1]' }, "That isn't a page of this list."],
  ]) {
    await expect(ask(question as never)).rejects.toMatchObject({ code: 'invalidFilter', message })
  }
  await a.signIn('seller')
  await expect(ask({})).rejects.toMatchObject({ code: 'notPermitted' })
  for (const pc of [a, b]) await pc.close()
})

test('a day is found whole, also what a PC did after its clock was put back to it', async () => {
  const [{ core, clock, ...pc }] = await openStaffedPcs('a')
  const now = clock.now
  const dayAt = (days: number) => new Date(now + days * 86_400_000).toISOString().slice(0, 10)
  for (const [days, name] of [
    [0, 'Clinic'],
    [2, 'School'],
    [-3, 'Hotel'],
  ] as const) {
    // The third round puts the clock back five days, from day 2 to day -3, after School was
    // already written.
    clock.now = now + days * 86_400_000
    await core.execute({ type: 'addCreditAccount', name })
  }
  const names = async (question: ActivityQuestion) =>
    (await core.query({ type: 'activity', activityType: 'credit', ...question })).rows.map(row => row.creditAccountName)
  expect(await names({ from: dayAt(0) })).toEqual(['School', 'Clinic'])
  // Hotel is dated three days before Clinic but was written later, so it comes first: lines are
  // ordered by their position in the log, not by their time.
  expect(await names({ to: dayAt(0) })).toEqual(['Hotel', 'Clinic'])
  expect(await names({ from: dayAt(-3), to: dayAt(-3) })).toEqual(['Hotel'])
  await pc.close()
})

test('what most of many lines hold is found as what few do', async () => {
  const [a, b] = await openStaffedPcs('a', 'b')
  const [soap] = await stockShelves(a, ['Soap'])
  await openTill(a)
  await sell(a, [{ ...soap, quantity: 1 }])
  // Gives b a line of its own type, and the word 'soap' a second meaning besides the product.
  await b.core.execute({ type: 'addCreditAccount', name: 'Soap House' })
  await exchange(a, b)
  const { staffMemberId } = a.people.owner
  const deviceId = b.core.device.id
  // These 12 questions are each asked twice, once with the oldest first, which makes 24.
  const questions: ActivityQuestion[] = [
    ...([{ order: 'oldest' }, { deviceId }, { deviceId, activityType: 'credit' }, { activityType: 'sale' }] as const),
    ...['s', 'soap', 'ama', 'ama soap', 'nosuch'].map(text => ({ text })),
    ...[{ staffMemberId }, { staffMemberId, text: 'so' }, { activityType: 'sale', text: 'ama' } as const],
  ].flatMap(question => [{ ...question, order: 'oldest' as const }, question])
  const ask = (question: ActivityQuestion) => a.core.query({ type: 'activity', limit: 1, ...question })
  const before = await Promise.all(questions.map(ask))

  const COPIES = 2000
  const others = Object.keys(activity.columns).filter(column => column !== 'position')
  await sql`with recursive copy (n) as (select 1 union all select n + 1 from copy where n < ${COPIES})
    insert into activity (${sql.join(others.map(column => sql.ref(column)))}, position)
    select ${sql.join(others.map(column => sql.ref(column)))},
      substr(position, 1, length(position) - 12) || printf('%012d', substr(position, -12) + 1000 * n)
    from copy cross join activity`.execute(a.db)
  // Until all lines have been read into memory, a page is there before they are counted.
  for (const question of [{ text: 's' }, { order: 'oldest' } as const]) {
    // The first is answered from the newest lines in memory, the second from the table, as its
    // page begins at the old end.
    expect(await ask(question)).toMatchObject({ counting: true })
  }
  // The first round asks while lines may still be unread, the second once all are in memory. Both
  // must give the same pages.
  for (const readAhead of [async () => {}, a.core.readAhead]) {
    await readAhead()
    for (const [at, question] of questions.entries()) {
      const { total, rows, counting } = await ask(question)
      // While counting goes on, the total covers just the lines read so far. Once it is done, each
      // line stands there with its 2000 copies, so 3 lines found before are now 6003.
      if (!counting) expect(total, JSON.stringify(question)).toBe(before[at]!.total * (COPIES + 1))
      expect(rows.map(row => row.entryId)).toEqual(before[at]!.rows.map(row => row.entryId))
    }
  }
  expect(await ask({ text: 's' })).not.toHaveProperty('counting')
  for (const pc of [a, b]) await pc.close()
})

test('its pages follow one another, also where many lines are of one moment and new ones come meanwhile', async () => {
  const [{ core, clock, ...pc }] = await openStaffedPcs('a')
  for (let at = 0; at < 12; at++) {
    // Moves on at 0, 5 and 10, so the 12 accounts share three moments, in groups of 5, 5 and 2.
    if (at % 5 === 0) clock.now += 1000
    await core.execute({ type: 'addCreditAccount', name: `Clinic ${at}` })
  }
  let added = 0
  for (const question of [{ text: 'clinic' }, { activityType: 'credit' }, { text: 'ama' }] as const) {
    for (const order of ['oldest', 'newest'] as const) {
      const ask = (more: ActivityQuestion) => core.query({ type: 'activity', ...question, order, ...more })
      const whole = await ask({})
      const paged: string[] = []
      let after: string | null = null
      do {
        const page = await ask({ limit: 2, after })
        paged.push(...page.rows.map(row => row.entryId))
        after = page.next
        // New lines come in above the page being read, so going down must not meet them, although
        // their names match. Oldest first they would rightly turn up at the end, so none are added
        // there.
        if (order === 'newest') await core.execute({ type: 'addCreditAccount', name: `New Clinic ${++added}` })
      } while (after !== null)
      // Equal lists mean that no line was skipped or shown twice where a page ended within one
      // moment.
      expect(paged).toEqual(whole.rows.map(row => row.entryId))
    }
  }
  await pc.close()
})

test('what was only a copy of another PC’s deeds is found no more once these are heard of', async () => {
  const [a, c] = await openStaffedPcs('a', 'c')
  const b = await openPc('b')
  const [soap] = await stockShelves(a, ['Soap'])
  await openTill(a)
  await sell(a, [{ ...soap, quantity: 1 }])
  const copied = (await a.core.query({ type: 'entries' })).filter(({ type }) => ['delivery', 'sale'].includes(type))
  // One millisecond later than a, so that the copies come after the originals once c has both.
  b.clock.now = a.clock.now + 1
  await b.write(async (_, add) => {
    for (const { type, payload } of copied) await add(type as 'sale', payload as never)
  })
  const search = async () => {
    const { total, rows } = await c.core.query({ type: 'activity', text: 'a' })
    return { total, found: rows.map(({ entryId }) => entryId) }
  }
  await bring(b, c)
  // The answer isn't needed. Searching now makes c hold the copies in memory, from which they must
  // go when a's entries arrive.
  await search()
  await bring(a, c)
  const found = await search()
  // Projections built afresh from all entries serve as the measure for what was kept up to date
  // step by step.
  await c.core.rebuildProjections()
  expect(found).toEqual(await search())
  for (const pc of [a, b, c]) await pc.close()
})
