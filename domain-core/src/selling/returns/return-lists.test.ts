/*
 * Sets up one small history on a single PC, three sales, two returns and a void, and asks the list
 * queries about it. The sales are numbered 1 to 3 in the order they were made, and the tables of
 * questions below give those numbers, or those of the returns, in the order expected. The steps
 * build on each other, so a change to a sale or a return shifts many expectations.
 */
import { openStaffedPcs, openTill, sell, stockShelves } from '@corvessa/testing'
import { expect, test } from 'vitest'

test('the sale is found that something came from, with what can still come back, and each return', async () => {
  const [pc] = await openStaffedPcs('ka')
  const { core } = pc
  const [soap, gauze] = await stockShelves(pc, ['Éosine Soap', 'Gauze'])
  const { creditAccountId } = await core.execute({ type: 'addCreditAccount', name: 'Hill Top Clinic' })
  await openTill(pc)
  const sold: string[] = []
  for (const [goods, payments] of [
    [
      [soap, gauze],
      [
        { method: 'cash', amount: 400 },
        { method: 'credit', creditAccountId },
      ],
    ],
    [[gauze], [{ method: 'momo' }]],
    [[soap], [{ method: 'cash' }]],
  ] as const) {
    // A minute between sales gives each its own time, so that newest and oldest first have one
    // right answer.
    pc.clock.now += 60_000
    const lines = goods.map(item => ({ ...item, quantity: 1 }))
    sold.push((await sell(pc, lines, { payments: [...payments] })).saleId)
  }
  const [first, second, third] = sold as [string, string, string]
  // The first return is restocked and the second written off, which tells the filters apart
  // further down.
  for (const [saleId, restock] of [
    [first, true],
    [second, false],
  ] as const) {
    pc.clock.now += 60_000
    const lines = [{ line: 0, quantity: 1, restock }]
    const approvalId = await pc.approve({ kind: 'return', saleId, lines })
    await core.execute({ type: 'returnSale', saleId, lines, approvalId })
  }
  await core.execute({ type: 'voidSale', saleId: third, approvalId: await pc.approve({ kind: 'void', saleId: third }) })

  // Turns ids into the sales' numbers. As all rows fit on one page, the total must equal their
  // count.
  const sales = async (question: object) => {
    const { rows, total } = await core.query({ type: 'pharmacySales', ...question })
    expect(total).toBe(rows.length)
    return rows.map(({ saleId }) => sold.indexOf(saleId) + 1)
  }
  // By total, the first sale leads with 1000, and the other two tie at 500. The tie is broken by
  // id, highest first, and as ids are not known beforehand the expected order is worked out from
  // them.
  const found: [object, number[]][] = [
    [{}, [3, 2, 1]],
    [
      { sort: 'total' },
      [
        1,
        ...[second, third]
          .toSorted()
          .reverse()
          .map(id => sold.indexOf(id) + 1),
      ],
    ],
    [{ filter: 'cash' }, [3, 1]],
    [{ filter: 'returned', sort: 'oldest' }, [1, 2]],
    [{ filter: 'voided' }, [3]],
    [{ text: 'éos' }, [3, 1]],
    [{ text: 'ga clin' }, [1]],
    [{ text: 'ka000002' }, [2]],
    [{ from: '2026-09-02' }, []],
  ]
  for (const [question, expected] of found) expect(await sales(question), JSON.stringify(question)).toEqual(expected)
  const { rows } = await core.query({ type: 'pharmacySales' })
  expect(rows).toMatchObject([
    { lineNames: ['Éosine Soap'], returned: 0, fullyReturned: false, voided: true },
    { momo: 500, returned: 500, fullyReturned: true, voided: false },
    { cash: 400, credit: 600, creditAccountName: 'Hill Top Clinic', returned: 500, fullyReturned: false },
  ])
  // Of the 600 bought on credit 500 came back with the soap, which leaves 100 both of the sale's
  // credit and on the account.
  expect(await core.query({ type: 'saleToReturn', saleId: first })).toMatchObject({
    lines: [
      { line: 0, name: 'Éosine Soap', returned: 1, returnable: 0, batchNumber: 'B1', expiry: '2028-01-31' },
      { line: 1, name: 'Gauze', returned: 0, returnable: 1 },
    ],
    creditAccount: { name: 'Hill Top Clinic' },
    creditLeft: 100,
    owed: 100,
    repaid: 0,
    voided: false,
  })

  // Takes the last digit of the return number, which is enough for fewer than ten returns.
  const returns = async (question: object) =>
    (await core.query({ type: 'returns', ...question })).rows.map(({ returnNumber }) => Number(returnNumber.slice(-1)))
  // Words are each looked for on their own: "ÉOS" is in the goods and "mensah" in the approver's
  // name. Letters typed before the number must be the whole prefix, so "a-r000001" finds nothing.
  const made: [object, number[]][] = [
    [{}, [2, 1]],
    [{ filter: 'credit' }, [1]],
    [{ filter: 'writtenOff' }, [2]],
    [{ filter: 'waiting' }, []],
    [{ saleId: first }, [1]],
    [{ text: 'ÉOS mensah' }, [1]],
    [{ text: 'r000002' }, [2]],
    // The first came back from KA-000001, and the second from KA-000002.
    [{ text: 'ka-r000001' }, [1]],
    [{ text: 'a-r000001' }, []],
  ]
  for (const [question, expected] of made) expect(await returns(question), JSON.stringify(question)).toEqual(expected)
  // The sale was paid partly in cash, yet the refund is all credit: what was bought on credit is
  // taken off first.
  expect((await core.query({ type: 'returns', filter: 'credit' })).rows[0]).toMatchObject({
    receiptNumber: 'KA-000001',
    cash: 0,
    credit: 500,
    creditAccountName: 'Hill Top Clinic',
    matching: 'matched',
    lines: [{ name: 'Éosine Soap', line: 0 }],
    approval: { approvedByName: 'Ama Mensah', note: 'As agreed' },
  })
  await pc.close()
})
