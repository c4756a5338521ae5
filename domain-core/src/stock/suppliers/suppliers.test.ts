/*
 * Runs suppliers through whole PCs, with commands and queries on the core rather than calls to
 * single functions. The tests cover searching and sorting, the checks on names, phones and notes,
 * and what is recorded when a supplier changes. One test passes log entries between three PCs out
 * of order, and another removes a stored detail by hand to stand for older data. Each test opens
 * its own PCs, so nothing carries over between them.
 */
import { exchange, openStaffedPcs, type PharmacyPc } from '@corvessa/testing'
import { expect, test } from 'vitest'
import type { SuppliersQuestion } from './supplier-lists.ts'

/** Delivers one box of a new product at that cost. */
const deliver = async (
  { core }: PharmacyPc,
  costPerPack: number,
  from: { supplierId?: string; onCredit?: boolean },
) => {
  const packLevels = [{ name: 'box', baseUnits: 10 }]
  // The cost is part of the name, so deliveries at different costs bring in different products.
  const name = `Gauze ${costPerPack}`
  const { productId } = await core.execute({ type: 'addLocalProduct', name, baseUnit: 'piece', packLevels })
  const { stockItemId } = await core.execute({
    type: 'addStockItem',
    productId,
    prices: [{ packLevel: 'box', price: 1000 }],
  })
  // One box at costPerPack makes the cost of the delivery equal to that number, which is what a
  // supplier is owed when it comes on credit.
  const lines = [{ stockItemId, packLevel: 'box', quantity: 1, batchNumber: 'B1', expiry: '2027-03-31', costPerPack }]
  await core.execute({ type: 'recordDelivery', supplierInvoiceNumber: 'INV-7', lines, ...from })
}

test('suppliers are found by the beginnings of their words, and listed by what is owed and by their last delivery', async () => {
  const [pc] = await openStaffedPcs('a')
  const { core, clock } = pc
  const add = async (name: string) => (await core.execute({ type: 'addSupplier', name })).supplierId
  // Blanks around a name are dropped, but the two blanks inside it stay, as the expected names
  // show.
  const [osu, elan] = [await add(' Osu  Wholesale '), await add('ÉLAN Chemists')]
  await add('adom-wholesale')
  const found = async (question: SuppliersQuestion) =>
    (await core.query({ type: 'suppliers', ...question })).rows.map(({ name }) => name)

  await deliver(pc, 500, { supplierId: osu, onCredit: true })
  // Keeps the time of the first delivery, then moves the clock on by one, so that the next
  // delivery is later and the sort by last delivery has a clear order.
  const osuAt = clock.now++
  await deliver(pc, 900, { supplierId: elan })
  // Comes from no supplier, so it must not show up in anyone's balance or last delivery.
  await deliver(pc, 100, {})

  // Letter case does not count in the order, but É comes after the plain letters, so ÉLAN is last.
  expect(await found({})).toEqual(['adom-wholesale', 'Osu  Wholesale', 'ÉLAN Chemists'])
  expect(await found({ text: 'élan' })).toEqual(['ÉLAN Chemists'])
  // Matches the second word, whether a dash or blanks come before it.
  expect(await found({ text: 'WHOLE' })).toEqual(['adom-wholesale', 'Osu  Wholesale'])
  // The letters are in wholesale, but no word begins with them.
  expect(await found({ text: 'sale' })).toEqual([])
  expect(await found({ filter: 'owing' })).toEqual(['Osu  Wholesale'])
  // Osu is owed 500. The other two are owed nothing, as Élan's delivery was not on credit, and
  // they keep the order of their names.
  expect(await found({ sort: 'balance' })).toEqual(['Osu  Wholesale', 'adom-wholesale', 'ÉLAN Chemists'])
  // The latest delivery comes first, and a supplier without one comes last.
  expect(await found({ sort: 'lastDelivery' })).toEqual(['ÉLAN Chemists', 'Osu  Wholesale', 'adom-wholesale'])
  expect(await core.query({ type: 'supplier', supplierId: osu })).toEqual({
    supplierId: osu,
    name: 'Osu  Wholesale',
    phone: null,
    notes: null,
    balance: 500,
    lastDeliveryAt: osuAt,
  })

  // With selling as the role's only permission, both the list and the adding of suppliers are
  // refused.
  await core.execute({ type: 'changeRole', roleId: 'counterStaff', permissions: ['sell'] })
  await pc.signIn('seller')
  await expect(found({})).rejects.toThrow('Suppliers are for those who receive Deliveries or keep Suppliers.')
  await expect(add('Other')).rejects.toThrow("You don't have permission to do that.")
})

test('names are taken in any letter case, phones are numbers, and only what changed is recorded', async () => {
  const [pc] = await openStaffedPcs('a')
  const { core } = pc
  const { supplierId } = await core.execute({
    type: 'addSupplier',
    name: 'Élan',
    phone: ' +233 30-222 ',
    notes: ' Pays late ',
  })
  await core.execute({ type: 'addSupplier', name: 'Osu', phone: ' ' })
  const change = (to: object) => core.execute({ type: 'changeSupplier', supplierId, ...to })
  const recorded = async () => (await core.query({ type: 'entries' })).filter(({ type }) => type === 'supplierChanged')

  // Once the blanks around them are dropped, these are the details already held, so no entry is
  // written.
  await change({ name: 'Élan ', phone: '+233 30-222', notes: 'Pays late' })
  expect(await recorded()).toEqual([])
  // A new letter case is a change, and the supplier's own name does not count as taken. The notes
  // are not mentioned, so they stay.
  await change({ name: 'ÉLAN', phone: null })
  expect((await recorded()).map(({ payload }) => payload)).toMatchObject([
    { supplierId, supplierName: 'ÉLAN', name: 'ÉLAN', phone: null, by: pc.people.owner.staffMemberId },
  ])
  expect(await core.query({ type: 'supplier', supplierId })).toMatchObject({
    name: 'ÉLAN',
    phone: null,
    notes: 'Pays late',
  })

  const badPhone = 'A phone number is digits, with spaces or dashes if you like.'
  // Lengths are tried at one over the limit: 81 for a name, 21 for a phone and 201 for notes.
  for (const [to, refusal] of [
    [{ name: 'oSU' }, 'There is already a Supplier called oSU.'],
    [{ name: ' ' }, 'A Supplier needs a name, up to 80 characters.'],
    [{ name: 'a'.repeat(81) }, 'A Supplier needs a name, up to 80 characters.'],
    [{ phone: '(030) 222' }, badPhone],
    [{ phone: '-030 222' }, badPhone],
    [{ phone: '1'.repeat(21) }, badPhone],
    [{ phone: 30222 }, badPhone],
    [{ notes: 'a'.repeat(201) }, 'Notes are at most 200 characters.'],
    [{ supplierId: 'x' }, 'No Supplier x here.'],
  ] as const) {
    // The change is given as the message, so a failure shows which row it came from.
    await expect(change(to), JSON.stringify(to)).rejects.toThrow(refusal)
  }
  await expect(core.execute({ type: 'addSupplier', name: 'élan' })).rejects.toThrow(
    'There is already a Supplier called élan.',
  )
})

test('a change stands over what a PC with a fast clock added, and waits for the supplier where it is heard of first', async () => {
  const [a, b, c] = await openStaffedPcs('a', 'b', 'c')
  // Puts this PC one hour ahead, so the supplier is added at a later clock time than the change
  // made on the second PC.
  a.clock.now += 3_600_000
  const { supplierId } = await a.core.execute({ type: 'addSupplier', name: 'Osu', phone: '030' })
  await exchange(a, b)
  await b.core.execute({ type: 'changeSupplier', supplierId, phone: null })
  const held = new Map((await c.core.log.heads()).map(({ deviceId, sequence }) => [deviceId, sequence]))
  // The change is delivered before the entry that adds the supplier. The second PC can hand over
  // both logs, since it got the first PC's entries in the exchange.
  for (const { id } of [b.core.device, a.core.device]) {
    // Reads on from what the third PC already holds of that device, or from the start if it holds
    // nothing.
    await c.core.log.receive(await b.core.log.read(id, held.get(id) ?? 0, 100))
  }
  for (const { core } of [b, c]) {
    expect(await core.query({ type: 'supplier', supplierId })).toMatchObject({ name: 'Osu', phone: null })
  }
})

test('a supplier added before notes were kept can still be changed', async () => {
  const [pc] = await openStaffedPcs('a')
  const { supplierId } = await pc.core.execute({ type: 'addSupplier', name: 'Osu' })
  // Leaves the supplier without a stored value for notes, as if it had been added without one.
  await pc.db.deleteFrom('supplier_settings').where('field', '=', 'notes').execute()
  await pc.core.execute({ type: 'changeSupplier', supplierId, phone: '030 222' })
  expect(await pc.core.query({ type: 'supplier', supplierId })).toMatchObject({ phone: '030 222', notes: null })
})
