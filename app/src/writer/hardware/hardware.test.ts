import { readEscPos } from '@corvessa/receipt'
import { type Goods, openStaffedPcs, openTill, type StaffedPc, sell, stockShelves } from '@corvessa/testing'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { HardwareAnswer, HardwareRequestOf, HardwareSetup, HardwareType, Printer } from '../../shared/hardware.ts'
import { openHardware } from './hardware.ts'
import { memoryStore } from './hardware-file.ts'
import { type HardwarePorts, PrinterUnreachable } from './hardware-ports.ts'

let pc: StaffedPc
let soap: Goods
let creditAccountId: string
/** What came out of the printer, job by job. */
let printed: string[][]
/** What each port does before it takes a job. */
const reach = vi.fn(async (_printer: string): Promise<void> => {})
const share = { copy: vi.fn(async () => {}), openLink: vi.fn(async () => {}) } satisfies HardwarePorts['share']

const NETWORK: Printer = { kind: 'network', host: '10.0.0.5', port: 9100 }
const RAW: Printer = { kind: 'windows', name: 'Till', driver: false }
const DRIVER: Printer = { ...RAW, driver: true }
const OK = { ok: true }
const unreachable = { ok: false, problem: 'unreachable', detail: 'It is off.' }
const off = () => reach.mockRejectedValueOnce(new PrinterUnreachable('It is off.'))

beforeEach(async () => {
  ;[pc] = await openStaffedPcs('a')
  ;[soap] = await stockShelves(pc, ['Soap'])
  ;({ creditAccountId } = await pc.core.execute({ type: 'addCreditAccount', name: 'Hill Top Clinic' }))
  await openTill(pc)
  printed = []
})
afterEach(async () => {
  vi.resetAllMocks()
  await pc.close()
})

const open = (setup: Partial<HardwareSetup> = {}) => {
  const take = async (printer: string, bytes: Uint8Array) => {
    await reach(printer)
    const parts = readEscPos(bytes).map(item => (item.kind === 'text' ? item.text : item.kind))
    printed.push(
      parts.filter(part => /^(drawer|COPY|TEST|Receipt|Order|TOTAL)/.test(part)).map(part => part.slice(0, 7)),
    )
  }
  const store = memoryStore({ printer: NETWORK, paper: '80mm', drawerPin: 5, ...setup })
  const { handle } = openHardware(pc.core, {
    spooler: {
      printers: async () => [{ name: 'POS-80', port: 'USB001', isDefault: true, network: false }],
      printRaw: (printer, _, bytes) => take(printer, bytes),
    },
    network: { send: (host, _, bytes) => take(host, bytes) },
    driver: {
      printPage: async (printer, html) => {
        await reach(printer)
        printed.push([html.includes('TOTAL') ? 'page' : 'no receipt'])
      },
    },
    store,
    share,
  })
  const ask = <Type extends HardwareType>(request: HardwareRequestOf<Type>) =>
    handle(request as never) as Promise<HardwareAnswer<Type>>
  return { ask, store }
}

const sold = async (method: 'cash' | 'momo' | 'credit') => {
  const payments = [{ method, creditAccountId, reference: '12' }]
  const { saleId } = await sell(pc, [{ ...soap, quantity: 1 }], { payments })
  return { kind: 'sale', saleId } as const
}

const receipt = ['Receipt', 'TOTAL  ']
const notSetUp = { ok: false, problem: 'notSetUp', detail: 'No printer is set up on this PC.' }
const throughDriver = {
  ok: false,
  problem: 'throughDriver',
  detail: "The drawer can't open through the printer's driver.",
}

test.each<[string, 'asked' | 'always', 'cash' | 'momo' | 'credit', Partial<HardwareSetup>, object, string[][]]>([
  ['cash opens the drawer', 'asked', 'cash', {}, { drawer: OK, receipt: null }, [['drawer']]],
  ['MoMo does nothing by itself', 'asked', 'momo', {}, { drawer: null, receipt: null }, []],
  ['credit always prints', 'asked', 'credit', {}, { drawer: null, receipt: OK }, [receipt]],
  [
    'the drawer and the receipt are one job',
    'always',
    'cash',
    { printer: RAW },
    { drawer: OK, receipt: OK },
    [['drawer', ...receipt]],
  ],
  ['no drawer', 'always', 'cash', { drawerPin: null }, { drawer: null, receipt: OK }, [receipt]],
  ['a driver prints alone', 'always', 'cash', { printer: DRIVER }, { drawer: throughDriver, receipt: OK }, [['page']]],
  ['no printer', 'always', 'cash', { printer: null }, { drawer: notSetUp, receipt: notSetUp }, []],
])('a sale is made: %s', async (_, receiptPrinting, paidBy, setup, answer, jobs) => {
  await pc.core.execute({ type: 'setPharmacySettings', receiptPrinting })
  const { ask } = open(setup)
  const made = { type: 'completed', receipt: await sold(paidBy) } as const
  expect(await ask(made)).toEqual(answer)
  expect(printed).toEqual(jobs)
  await expect(ask(made)).rejects.toThrow("That Sale's drawer and receipt were done already.")
  await expect(ask({ type: 'openDrawer', receipt: made.receipt })).rejects.toThrow('only after its kick failed')
})

test('a sale asked for twice at once opens the drawer once', async () => {
  const { ask } = open()
  const made = { type: 'completed', receipt: await sold('cash') } as const
  const answers = await Promise.allSettled([ask(made), ask(made)])
  expect(answers.map(({ status }) => status).toSorted()).toEqual(['fulfilled', 'rejected'])
  expect(printed).toEqual([['drawer']])
})

test('a drawer that did not open is tried again until it has, alone or with a receipt', async () => {
  const { ask, store } = open()
  const sale = await sold('cash')
  const again = { type: 'printReceipt', receipt: sale, copy: true, openDrawer: true } as const
  off()
  expect(await ask({ type: 'completed', receipt: sale })).toEqual({ drawer: unreachable, receipt: null })
  off()
  expect(await ask({ type: 'openDrawer', receipt: sale })).toEqual(unreachable)
  const setup = store.read()
  store.write({ ...setup, drawerPin: null })
  expect(await ask(again)).toEqual(OK)
  store.write({ ...setup, printer: DRIVER })
  expect(await ask({ type: 'openDrawer', receipt: sale })).toEqual(throughDriver)
  store.write(setup)
  expect(await ask(again)).toEqual(OK)
  expect(await ask(again)).toEqual(OK)
  const copy = ['COPY', ...receipt]
  expect(printed).toEqual([copy, ['drawer', ...copy], copy])
  await expect(ask({ type: 'openDrawer', receipt: sale })).rejects.toMatchObject({ code: 'notPermitted' })
})

test('jobs print one at a time in the order asked, whatever becomes of them', async () => {
  const { ask } = open()
  const slow = Promise.withResolvers<void>()
  reach.mockReturnValueOnce(slow.promise).mockRejectedValueOnce(new Error('No paper.'))
  const asked = [await sold('cash'), await sold('credit'), await sold('cash')].map(sale =>
    ask({ type: 'completed', receipt: sale }),
  )
  await expect.poll(() => reach).toHaveBeenCalled()
  expect(await ask({ type: 'hardwareSetup' })).toMatchObject({ paper: '80mm' })
  expect(reach).toHaveBeenCalledTimes(1)
  slow.resolve()
  const answers = await Promise.all(asked)
  const failed = { ok: false, problem: 'failed', detail: 'No paper.' }
  expect(answers.filter(({ drawer, receipt }) => (drawer ?? receipt)?.ok)).toHaveLength(2)
  expect(answers.flatMap(({ drawer, receipt }) => drawer ?? receipt)).toContainEqual(failed)
  expect(printed).toHaveLength(2)
})

test('the drawer opens for cash that moves at this till, once for each movement', async () => {
  const { ask } = open()
  const { core } = pc
  const { tillSessionId } = (await core.query({ type: 'tillSession' }))!
  const approvalId = await pc.approve({ kind: 'cashPayout', amount: 500 })
  const { payoutId } = await core.execute({ type: 'recordCashPayout', amount: 500, approvalId })
  await sold('credit')
  const repay = (method: 'cash' | 'momo') =>
    core.execute({ type: 'recordRepayment', creditAccountId, amount: 100, method, reference: '1' })
  const voided = async (paidBy: 'cash' | 'momo') => {
    const { saleId } = await sold(paidBy)
    await core.execute({ type: 'voidSale', saleId, approvalId: await pc.approve({ kind: 'void', saleId }) })
    return saleId
  }
  const movements = [
    [{ kind: 'float', tillSessionId }, OK],
    [{ kind: 'count', tillSessionId }, OK],
    [{ kind: 'payout', payoutId }, OK],
    [{ kind: 'repayment', repaymentId: (await repay('cash')).repaymentId }, OK],
    [{ kind: 'repayment', repaymentId: (await repay('momo')).repaymentId }, null],
    [{ kind: 'void', saleId: await voided('cash') }, OK],
    [{ kind: 'void', saleId: await voided('momo') }, null],
  ] as const
  for (const [movement, answer] of movements) {
    expect(await ask({ type: 'cashMoved', movement }), JSON.stringify(movement)).toEqual(answer)
    await expect(ask({ type: 'cashMoved', movement })).rejects.toThrow("That movement's drawer was done already.")
  }
  expect(printed).toEqual(Array(5).fill(['drawer']))

  const { saleId } = await sold('cash')
  for (const movement of [
    { kind: 'void', saleId },
    { kind: 'float', tillSessionId: 'another' },
    { kind: 'payout', payoutId: 'none' },
    { kind: 'repayment', repaymentId: 'none' },
  ] as const) {
    await expect(ask({ type: 'cashMoved', movement })).rejects.toThrow('No such cash movement at this till.')
  }
})

test('a movement whose drawer did not open is tried again', async () => {
  const { ask } = open()
  const { tillSessionId } = (await pc.core.query({ type: 'tillSession' }))!
  const movement = { kind: 'count', tillSessionId } as const
  await expect(ask({ type: 'reopenDrawer', movement })).rejects.toThrow('only after its kick failed')
  off()
  expect(await ask({ type: 'cashMoved', movement })).toEqual(unreachable)
  off()
  expect(await ask({ type: 'cashMoved', movement })).toEqual(unreachable)
  expect(await ask({ type: 'reopenDrawer', movement })).toEqual(OK)
  await expect(ask({ type: 'cashMoved', movement })).rejects.toMatchObject({ code: 'drawerOpenedAlready' })
  await expect(ask({ type: 'reopenDrawer', movement })).rejects.toThrow('only after its kick failed')
})

test.each([
  ['no printer', { printer: null }, notSetUp],
  ['a driver', { printer: DRIVER }, throughDriver],
])('with %s a drawer can’t open: it says so each time, where cash moved', async (_, setup, answer) => {
  const { ask } = open(setup)
  const { tillSessionId } = (await pc.core.query({ type: 'tillSession' }))!
  const count = { type: 'cashMoved', movement: { kind: 'count', tillSessionId } } as const
  expect([await ask(count), await ask(count)]).toEqual([answer, answer])
  await sold('credit')
  const repayment = { creditAccountId, amount: 100, method: 'momo', reference: '1' } as const
  const { repaymentId } = await pc.core.execute({ type: 'recordRepayment', ...repayment })
  expect(await ask({ type: 'cashMoved', movement: { kind: 'repayment', repaymentId } })).toBeNull()
})

test('a purchase order prints, is copied, and opens in a chat with its supplier', async () => {
  const { ask } = open()
  const { core } = pc
  const { supplierId } = await core.execute({ type: 'addSupplier', name: 'Osu Wholesale', phone: '024 123 4567' })
  const { productId } = await core.execute({
    type: 'addLocalProduct',
    name: 'ORS',
    baseUnit: 'sachet',
    packLevels: [{ name: 'box', baseUnits: 20 }],
  })
  const lines = [{ productId, packLevel: 'box', quantity: 3 }]
  const { purchaseOrderId } = await core.execute({ type: 'createPurchaseOrder', supplierId, lines })
  expect(await ask({ type: 'printPurchaseOrder', purchaseOrderId })).toEqual(OK)
  expect(printed).toEqual([['Order A', 'Ordered']])
  expect(await ask({ type: 'sharePurchaseOrder', purchaseOrderId, via: 'copy' })).toEqual({ shared: true })
  expect(share.copy).toHaveBeenCalledWith(expect.stringContaining('1. ORS: 3 boxes (20 sachets)\n'))
  await ask({ type: 'sharePurchaseOrder', purchaseOrderId, via: 'whatsapp' })
  expect(share.openLink).toHaveBeenCalledWith(expect.stringMatching(/^https:\/\/wa\.me\/233241234567\?text=\S+$/))
  share.openLink.mockRejectedValueOnce(new Error('It is too long.'))
  await expect(ask({ type: 'sharePurchaseOrder', purchaseOrderId, via: 'whatsapp' })).rejects.toThrow('too long')
  await expect(ask({ type: 'sharePurchaseOrder', purchaseOrderId, via: 'mail' as 'copy' })).rejects.toThrow(
    'Shared by copy or WhatsApp.',
  )
})

test('an owner sets the printer and drawer up and tries them; nobody else does', async () => {
  const { ask, store } = open({ printer: null })
  expect(await ask({ type: 'testPrint' })).toEqual(notSetUp)
  const setup: HardwareSetup = { printer: RAW, paper: '58mm', drawerPin: null }
  expect(await ask({ type: 'setHardware', setup })).toEqual(setup)
  expect(await ask({ type: 'testPrint' })).toEqual(OK)
  expect(await ask({ type: 'testDrawer', pin: 2 })).toEqual(OK)
  expect(printed).toEqual([['TEST'], ['drawer']])
  await expect(ask({ type: 'testDrawer', pin: 3 as 2 })).rejects.toThrow('A drawer is on pin 2 or pin 5.')
  expect(await ask({ type: 'printers' })).toMatchObject({ rows: [{ name: 'POS-80', receipt: true }], total: 1 })

  await pc.signIn('manager')
  const owners = [
    { type: 'setHardware', setup },
    { type: 'printers' },
    { type: 'testPrint' },
    { type: 'testDrawer', pin: 2 },
  ]
  for (const request of owners) await expect(ask(request as never)).rejects.toThrow('Only an Owner sets up')
  expect(await ask({ type: 'hardwareSetup' })).toEqual(store.read())
  await pc.core.execute({ type: 'signOut' })
  await expect(ask({ type: 'hardwareSetup' })).rejects.toMatchObject({ code: 'notSignedIn' })
  for (const type of ['toString', undefined]) {
    await expect(ask({ type } as never)).rejects.toMatchObject({ code: 'unknownQuery' })
  }
})
