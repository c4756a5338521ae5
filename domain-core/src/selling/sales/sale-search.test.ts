import { exchange, openStaffedPcs, openTill, sell, stockShelves } from '@corvessa/testing'
import { expect, test } from 'vitest'
import { readStockItemNames } from '../../catalogue/stock-item-names.ts'
import { readStaffNames } from '../../people/staff-members.ts'
import { findSales, type SalesSelect, saleHoldsWord } from './sale-search.ts'
import { openSalesByDay } from './sales-by-day.ts'

test('sales are found by receipt, seller, credit account and product, each word as it is typed', async () => {
  const [pc] = await openStaffedPcs('ka')
  const { core, db } = pc
  const [soap, gauze] = await stockShelves(pc, ['Soap', 'Gauze'])
  const { creditAccountId } = await core.execute({ type: 'addCreditAccount', name: 'Blue Gate Traders' })
  await openTill(pc)
  await sell(pc, [{ ...soap, quantity: 1 }])
  await sell(pc, [{ ...gauze, quantity: 1 }], { payments: [{ method: 'credit', creditAccountId }] })
  await pc.signIn('seller')
  await sell(pc, [{ ...soap, quantity: 1 }])

  const staffNames = await readStaffNames(db, core.device.businessId)
  const goodsNames = await readStockItemNames(db, core.device, [soap.stockItemId, gauze.stockItemId])
  const salesByDay = openSalesByDay(core.device)
  const found = async (...words: string[]) => {
    const search = { staffNames, goodsNames }
    const oneByOne = words.reduce((sales, word) => sales.where(saleHoldsWord(db, word, search)), db.selectFrom('sales'))
    const asked = { words, search, method: null, from: null, before: null }
    const narrowed = { among: (sales: SalesSelect) => sales, areFew: false }
    const found = (await findSales(db, words, search, narrowed, await salesByDay.find(db, asked)))!
    const [rows, others] = await Promise.all(
      [found.sales, oneByOne].map(async sales => {
        const rows = await sales.select('receipt_sequence').execute()
        return rows.map(row => row.receipt_sequence).sort()
      }),
    )
    expect(others).toEqual(rows)
    expect(found.total).toBe(rows!.length)
    return rows
  }
  expect(await found()).toEqual([1, 2, 3])
  expect(await found('000002')).toEqual([2])
  expect(await found('ka', '03')).toEqual([3])
  expect(await found('wusu')).toEqual([3])
  expect(await found('gat')).toEqual([2])
  expect(await found('ate')).toEqual([])
  expect(await found('soa')).toEqual([1, 3])
  expect(await found('soa', 'esi')).toEqual([3])

  // A word of two letters is looked for in the days that are kept in memory, which follow new sales and payments.
  expect(await found('so')).toEqual([1, 3])
  await sell(pc, [{ ...soap, quantity: 1 }])
  expect(await found('so')).toEqual([1, 3, 4])
  expect(await found('ga')).toEqual([2])
  // Another PC's payment may come in after its sale.
  const onAccount = db.selectFrom('sale_payments').selectAll().where('method', '=', 'credit')
  const first = db.selectFrom('sales').select('id').where('receipt_sequence', '=', 1)
  const payment = { ...(await onAccount.executeTakeFirstOrThrow()), id: 'late' }
  const { id: sale_id } = await first.executeTakeFirstOrThrow()
  await db
    .insertInto('sale_payments')
    .values({ ...payment, sale_id })
    .execute()
  expect(await found('ga')).toEqual([1, 2])
  await pc.close()
})

test('after a start the newest sales are found at once, and counted when all are read', async () => {
  const [pc] = await openStaffedPcs('ka')
  const [soap] = await stockShelves(pc, ['Soap'])
  await openTill(pc)
  for (const daysLater of [0, 30, 1]) {
    pc.clock.now += daysLater * 86_400_000
    await sell(pc, [{ ...soap, quantity: 1 }])
  }
  const ask = async (question: object) => {
    const page = await pc.core.query({ type: 'pharmacySales', text: 'so', ...question })
    return {
      found: page.rows.map(row => Number(row.receiptNumber.slice(-6))),
      total: page.total,
      counting: page.counting,
    }
  }
  expect(await ask({ limit: 1 })).toEqual({ found: [3], total: 2, counting: true })
  expect(await ask({ limit: 2 })).toEqual({ found: [3, 2], total: 3 })
  expect(await ask({ limit: 1 })).toEqual({ found: [3], total: 3 })
  await pc.close()
})

test('a whole receipt number finds its sale alone, and a name with a number all that fit', async () => {
  const [pc, other] = await openStaffedPcs('ac', 'ot')
  const [goods] = await stockShelves(pc, ['Acyclovir'])
  await exchange(pc, other)
  for (const seller of [pc, other]) {
    await openTill(seller)
    await sell(seller, [{ ...goods, quantity: 1 }])
  }
  await exchange(pc, other)
  const found = async (text: string) =>
    (await pc.core.query({ type: 'pharmacySales', text })).rows.map(({ receiptNumber }) => receiptNumber).sort()
  for (const typed of ['AC-000001', ' ac000001 ']) expect(await found(typed), typed).toEqual(['AC-000001'])
  expect(await found('ama 000001')).toEqual(['AC-000001', 'OT-000001'])
  for (const { close } of [pc, other]) await close()
})
