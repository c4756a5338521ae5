import {
  exchange,
  openPc,
  openStaffedPcs,
  openTill,
  projectedRows,
  SAID_TIMES,
  sell,
  staffPcs,
  stockShelves,
} from '@corvessa/testing'
import { expect, test } from 'vitest'

test('goods of a sale made elsewhere come back by its receipt, and it meets them once it is heard of', async () => {
  const [pc, other] = await openStaffedPcs('ka', 'ot')
  const [soap] = await stockShelves(pc, ['Soap'])
  await exchange(pc, other)
  for (const { core } of [pc, other]) await openTill({ core } as typeof pc)
  const { saleId } = await sell(other, [{ ...soap, quantity: 2 }])

  const line = { ...soap, packLevel: ' STRIP ', quantity: 1, unitPrice: 500, restock: true }
  const asked = { receiptNumber: ' ot 000001 ', lines: [line] }
  const approvalId = await pc.approve({ kind: 'unseenReturn', ...asked })
  const give = (change: object = {}) =>
    pc.core.execute({ type: 'returnUnseenSale', ...asked, approvalId, ...change } as never)
  const refusals: [object, string][] = [
    [{ receiptNumber: ' ' }, "Give the Receipt Number printed on the customer's receipt."],
    [{ receiptNumber: 'X'.repeat(41) }, "Give the Receipt Number printed on the customer's receipt."],
    [{ lines: Array(51).fill(line) }, 'A Return takes back at least one line.'],
    [{ lines: [{ ...line, stockItemId: 'x' }] }, 'No Stock Item x.'],
    [{ lines: [{ ...line, packLevel: 'box' }] }, 'The Product has no Pack Level "box".'],
    [{ lines: [{ ...line, quantity: 10_001 }] }, 'Quantities are whole numbers above zero.'],
    [{ lines: [{ ...line, unitPrice: -1 }] }, "A price is a whole number of the currency's minor units, zero or more."],
    [{ lines: [{ ...line, restock: 1 }] }, 'Say whether each line goes back into stock or is written off.'],
    [{ lines: [{ ...line, unitPrice: 0 }] }, "This needs an approver's name, PIN and reason first."],
  ]
  for (const [change, message] of refusals) await expect(give(change), message).rejects.toThrow(message)
  expect(await give()).toMatchObject({ returnNumber: 'KA-R000001', receiptNumber: 'OT-000001', total: 500, cash: 500 })

  const money = pc.db.selectFrom('exceptions').where('category', '=', 'money')
  const raised = () => money.select(['kind', 'detail', 'sale_id']).execute()
  expect(await raised()).toEqual([{ kind: 'return', detail: 'waitingToMatch', sale_id: null }])
  expect(await pc.core.query({ type: 'stockItemBatches', stockItemId: soap.stockItemId })).toMatchObject({
    batches: [{ batchNumber: 'B1', quantity: 1010 }],
  })
  await exchange(pc, other)
  expect(await raised()).toEqual([{ kind: 'return', detail: null, sale_id: saleId }])
  await expect(give()).rejects.toThrow('Sale OT-000001 is on this PC: return it from its receipt.')

  // The unseen return counts together with the returns of the sale.
  const returned = (quantity: number) => ({ saleId, lines: [{ line: 0, quantity, restock: true }] })
  await expect(pc.approve({ kind: 'return', ...returned(2) })).rejects.toMatchObject({ code: 'returnTooLarge' })
  const approved = { ...returned(1), approvalId: await pc.approve({ kind: 'return', ...returned(1) }) }
  expect(await pc.core.execute({ type: 'returnSale', ...approved })).toMatchObject({ returnNumber: 'KA-R000002' })
  for (const { close } of [pc, other]) await close()
})

test('a return that waits too long is found by the time that an entry proves, whatever stands beside it', async () => {
  const [pc, other] = await staffPcs(await openPc('ka', { timeProofs: SAID_TIMES }), await openPc('ot'))
  const [soap] = await stockShelves(pc, ['Soap'])
  await openTill(pc)
  const line = { ...soap, packLevel: 'strip', quantity: 1, unitPrice: 500, restock: true }
  const asked = { receiptNumber: 'OT-000001', lines: [line] }
  const approvalId = await pc.approve({ kind: 'unseenReturn', ...asked })
  await pc.core.execute({ type: 'returnUnseenSale', ...asked, approvalId })

  other.clock.now += 90 * 86_400_000
  other.clock.proof = `cloud-1.${other.clock.now}.${'A'.repeat(86)}==`
  await other.signIn('owner')
  const { id } = other.core.device
  const held = (await pc.core.log.heads()).find(({ deviceId }) => deviceId === id)
  const news = await other.core.log.read(id, held?.sequence ?? 0, 1000)
  await pc.core.log.receive(news.map(entry => ({ ...entry, attestedTime: null })))
  expect((await projectedRows(pc)).get('sale_returns')).toEqual([expect.stringContaining('"no_match":1')])
  for (const { close } of [pc, other]) await close()
})
