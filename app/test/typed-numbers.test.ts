/**
 * What somebody types into a form that they have had time to see is what is recorded, whatever was pressed or scanned there
 * before. Each form that records a number is tried after each of that.
 */
import { gtinOf, openStaffedPcs, openTill, type StaffedPc, sell } from '@corvessa/testing'
import { openBrowser, openCounterPage } from '@corvessa/testing/counter-page'
import type { Browser, Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { press, scan, untilRead } from './counter.ts'

let browser: Browser
let pc: StaffedPc
let page: Page

beforeAll(async () => {
  browser = await openBrowser()
  ;[pc] = await openStaffedPcs('ka')
  await pc.core.execute({ type: 'startStockCount' })
  await pc.core.execute({ type: 'addSupplier', name: 'Wholesale' })
  page = await openCounterPage(browser, {
    status: { kind: 'ready', registered: true, ownerToSetUp: null },
    answer: async request => {
      if (request.kind === 'execute') return pc.core.execute(request.command as never)
      if (request.kind === 'query') return pc.core.query(request.query as never)
      return request.kind === 'hardware' ? { drawer: null, receipt: null, paper: '80mm' } : undefined
    },
  })
})
afterAll(async () => {
  await browser?.close()
  await pc?.close()
})

/** In milliseconds: from one key to the next, and to the second press of the same key. */
const [NEXT, AGAIN] = [100, 150]

/** By the clock of the keys: however busy this machine is, nobody can have read anything in between. */
const enterTwice = () => scan(page, '', ['Enter', 'Enter'], AGAIN)

const pressOn = async (name: string | RegExp) => {
  await page.getByRole('button', { name }).last().focus()
  await press(page, 'Enter')
}

const heading = (name: string | RegExp) => page.getByRole('heading', { name }).waitFor()

/** Finds a customer, a supplier or a product in the list of its screen. */
const find = async (name: string) => {
  await page.getByRole('searchbox').first().focus()
  await press(page, 'Control+a', name, 'ArrowDown')
  await heading(name)
}

const openStock = async (tab: string | RegExp) => {
  await press(page, 'Control+4')
  await page.getByRole('tab', { name: tab }).click()
}

const pickApprover = async () => {
  await heading('Who approves?')
  await press(page, 'Enter', '4071')
  await enterTwice()
}

const approve = async () => {
  await heading('Why?')
  await press(page, '1', 'Enter')
  await pickApprover()
}

const DAY_MS = 86_400_000

const product = async (name: string, gtin: string) => {
  const packLevels = [{ name: 'strip', baseUnits: 10 }]
  const { productId } = await pc.core.execute({ type: 'addLocalProduct', name, baseUnit: 'tablet', packLevels })
  await pc.core.execute({ type: 'linkBarcode', gtin, productId, packLevel: 'strip' })
  return productId
}

const stockItem = async (name: string, gtin: string) => {
  const prices = [{ packLevel: 'strip', price: 500 }]
  return (await pc.core.execute({ type: 'addStockItem', productId: await product(name, gtin), prices })).stockItemId
}

/** Fifty strips, which expire in twenty days. */
const stock = async (name: string, gtin: string, onCredit: { supplierId?: string; onCredit?: boolean } = {}) => {
  const stockItemId = await stockItem(name, gtin)
  const expiry = new Date(pc.clock.now + 20 * DAY_MS).toISOString().slice(0, 10)
  const line = { stockItemId, packLevel: 'strip', quantity: 50, batchNumber: name, expiry, costPerPack: 100 }
  await pc.core.execute({ type: 'recordDelivery', supplierInvoiceNumber: name, ...onCredit, lines: [line] })
  return stockItemId
}

/** Owes 50. */
const customer = async (name: string, gtin: string) => {
  const { creditAccountId } = await pc.core.execute({ type: 'addCreditAccount', name })
  const line = { stockItemId: await stock(name, gtin), packLevel: 'strip', quantity: 10 }
  await sell(pc, [line], { payments: [{ method: 'credit', creditAccountId }] })
  return creditAccountId
}

/** Is owed 50. */
const supplier = async (name: string, gtin: string) => {
  const { supplierId } = await pc.core.execute({ type: 'addSupplier', name })
  await stock(name, gtin, { supplierId, onCredit: true })
  return supplierId
}

interface Form {
  /** Makes what the form is about, and answers its id. */
  about?: (name: string, gtin: string) => Promise<string>
  /** Goes there, until the number can be typed. */
  open: (name: string) => Promise<void>
  /** Leaves it with half a number typed. Left out, that is done by Escape. */
  leave?: () => Promise<void>
  /** Goes on after the number, and Enter pressed twice, until it is recorded. */
  goOn?: () => Promise<void>
  /** The entry that records it, and what it says after 12 was typed. */
  entry: string
  says: (id: string) => object
  /** What the entry says when nothing was typed. */
  assumes?: (id: string) => object
  /** Left out, a scan leaves the number to this form. Otherwise the form refuses itself with these words. */
  refusesAfterScan?: string
}

const FORMS: Record<string, Form> = {
  'a repayment': {
    about: customer,
    open: async name => {
      await press(page, 'Control+3')
      await find(name)
      await pressOn('Take a Repayment')
    },
    entry: 'repayment',
    says: creditAccountId => ({ creditAccountId, amount: 1200 }),
    assumes: creditAccountId => ({ creditAccountId, amount: 5000 }),
  },
  'a customer’s balance': {
    about: customer,
    open: async name => {
      await press(page, 'Control+3')
      await find(name)
      await pressOn('Adjust balance')
    },
    goOn: approve,
    entry: 'creditBalanceAdjusted',
    says: creditAccountId => ({ creditAccountId, amount: -1200 }),
  },
  'a supplier’s balance': {
    about: supplier,
    open: async name => {
      await openStock('Suppliers')
      await find(name)
      await pressOn('Adjust balance')
    },
    goOn: approve,
    entry: 'supplierBalanceAdjusted',
    says: supplierId => ({ supplierId, amount: -1200 }),
  },
  'a payment to a supplier': {
    about: supplier,
    open: async name => {
      await openStock('Suppliers')
      await find(name)
      await pressOn('Pay Supplier')
    },
    // There is only one reason, which the second Enter takes.
    goOn: pickApprover,
    entry: 'supplierPayment',
    says: supplierId => ({ supplierId, amount: 1200 }),
    assumes: supplierId => ({ supplierId, amount: 5000 }),
  },
  'a cash payout': {
    open: async () => {
      await press(page, 'Control+2')
      await pressOn(/^Cash payouts/)
      await pressOn(/^Cash payout$/)
    },
    goOn: approve,
    entry: 'cashPayout',
    says: () => ({ amount: 1200 }),
  },
  'an opening float': {
    open: async () => {
      await press(page, 'Control+1')
      await heading('Open the till')
    },
    leave: () => press(page, 'Control+3'),
    entry: 'tillSessionOpened',
    says: () => ({ openingFloat: 1200 }),
  },
  'a till’s count': {
    open: async () => {
      await pressOn(/^Till Session: Till open/)
      await heading('Count the till')
    },
    goOn: async () => {
      await pressOn('Close till')
      await page.getByText('The count can’t be changed once the till is closed.').waitFor()
      await untilRead(page)
      await enterTwice()
    },
    entry: 'tillSessionClosed',
    // Notes of 200.
    says: () => ({ countedCash: 240_000 }),
  },
  'a first price': {
    about: product,
    open: async name => {
      await press(page, name, 'Enter')
      await page.getByRole('dialog').waitFor()
    },
    goOn: async () => {
      await untilRead(page)
      // After a key that pays, the number may be the customer's money.
      if ((await page.getByText('Does it sell for').count()) === 0) return
      await page.waitForTimeout(1100)
      await press(page, 'Enter')
    },
    entry: 'stockItemAdded',
    says: productId => ({ productId, prices: [{ price: 1200 }] }),
  },
  'a changed price': {
    about: stock,
    open: async name => {
      await press(page, name, 'Enter')
      await page.getByRole('button', { name: `Change the price of ${name}` }).waitFor()
      await press(page, 'F4')
    },
    goOn: async () => {
      await approve()
      // The second Enter of the PIN has begun the payment.
      await page.getByRole('button', { name: 'Complete sale' }).waitFor()
      await press(page, 'Enter')
      await untilRead(page) // what was scanned into the price isn't in the basket
      await press(page, 'Enter')
    },
    entry: 'sale',
    says: stockItemId => ({
      lines: expect.arrayContaining([expect.objectContaining({ stockItemId, unitPrice: 1200 })]),
    }),
  },
  'a delivery': {
    about: stockItem,
    open: async name => {
      await openStock('Deliveries')
      await page.getByLabel('Supplier invoice number').fill(name)
      await page.getByLabel('Find a product').focus()
      await press(page, name, 'Enter')
      await page.getByLabel('Packs, line 1').waitFor()
    },
    leave: () => pressOn('Remove line 1'),
    goOn: async () => {
      await page.getByLabel('Batch number, line 1').fill('B1')
      await press(page, 'Enter', '31122030', 'Enter', '3')
      await pressOn('Record Delivery')
    },
    entry: 'delivery',
    says: stockItemId => ({ lines: [{ stockItemId, quantity: 12 }] }),
    // The scan has begun another line, which the number is for.
    refusesAfterScan: 'Line 1: type how many packs arrived, as a whole number.',
  },
  'a purchase order': {
    about: product,
    open: async name => {
      await openStock('Suppliers')
      await find('Wholesale')
      await pressOn('New Purchase Order')
      await page.getByLabel('Find a product').focus()
      await press(page, name, 'Enter')
      await page.getByLabel('Quantity, line 1').waitFor()
    },
    leave: async () => {
      await pressOn('Remove line 1')
      await pressOn('Back to Purchase Orders')
      await pressOn(/^Suppliers$/)
    },
    goOn: () => pressOn('Make Purchase Order'),
    entry: 'purchaseOrderCreated',
    says: productId => ({ lines: [{ productId, quantity: 12 }] }),
  },
  'a stock count': {
    about: stock,
    open: async name => {
      await openStock('Counts')
      await page.getByLabel('Find a Stock Item').focus()
      await press(page, name, 'Enter')
      await page.getByLabel(`How many strip of ${name}`).waitFor()
    },
    entry: 'stockItemCounted',
    says: stockItemId => ({ stockItemId, counted: 120 }),
  },
  'an opening count': {
    about: stockItem,
    open: async name => {
      await openStock('Counts')
      await pressOn(/^Opening Count$/)
      await find(name)
      await press(page, 'Enter')
    },
    entry: 'openingCount',
    says: stockItemId => ({ stockItemId, counted: 120 }),
  },
  'an expiry check': {
    about: stock,
    open: async name => {
      await openStock(/^Expiring/)
      await page.getByRole('searchbox').focus()
      await press(page, 'Control+a', name, 'Enter')
      await page.getByRole('dialog').waitFor()
    },
    entry: 'expiryChecked',
    says: stockItemId => ({ stockItemId, counted: 120 }),
  },
  'a write-off': {
    about: stock,
    open: async name => {
      await openStock(/^Expiring/)
      await pressOn(/^Write off$/)
      await find(name)
      await pressOn(`Write off from batch ${name}`)
    },
    goOn: approve,
    entry: 'stockAdjusted',
    says: stockItemId => ({ stockItemId, baseUnits: -120 }),
    assumes: stockItemId => ({ stockItemId, baseUnits: -500 }),
  },
}

let made = 0

/** Something new for the form to be about. */
const make = async ({ about }: Form) => {
  const name = `Kw${String.fromCharCode(97 + made / 20, 97 + (made % 20))}`
  const gtin = gtinOf(made++)
  return { name, gtin, id: (await about?.(name, gtin)) ?? '' }
}

/** The sale, or the closed till, as it is after signing in. Answers how to read what is recorded from now on. */
const begin = async ({ entry }: Form) => {
  const { core, db } = pc
  if (entry === 'tillSessionOpened') await core.execute({ type: 'closeTillSession', countedCash: 0 })
  await pc.signIn('owner')
  const earlier = (await core.log.heads())[0]?.sequence ?? 0
  await page.reload()
  await page
    .getByText(/^(Tap a tile, type or scan to start a Sale|Open the till)$/)
    .first()
    .waitFor()
  return async () => {
    const later = db.selectFrom('entries').select('payload').where('sequence', '>', earlier)
    const rows = await later.where('type', '=', entry).orderBy('sequence').execute()
    return rows.map(({ payload }): unknown => JSON.parse(payload))
  }
}

beforeEach(async () => {
  await pc.signIn('owner')
  if (!(await pc.core.query({ type: 'tillSession' }))) await openTill(pc)
})

const AFTER: Record<string, (gtin: string) => Promise<void>> = {
  nothing: async () => {},
  'a key that the form doesn’t know': async () => {
    await press(page, 'F2')
    // Without a pause, a number behind it is the money for a sale, and no first price.
    await page.waitForTimeout(1100)
  },
  'a scan': async gtin => {
    await scan(page, gtin)
    await untilRead(page)
  },
  'another number, which is clicked': async () => {
    const box = await page.locator(':focus').elementHandle()
    await press(page, '7', 'Tab')
    await box?.click()
  },
  'a slow scan': async gtin => {
    await scan(page, gtin, ['Enter'], 40)
    await untilRead(page)
  },
}

describe.each(Object.entries(FORMS))('%s', (_, form) => {
  const open = async (name: string) => {
    await form.open(name)
    await untilRead(page)
  }

  const typeNumber = () => page.keyboard.type('12', { delay: NEXT })

  /** Presses Enter, twice, and goes on until it is recorded. */
  const expectToRecord = async (recorded: () => Promise<unknown[]>, ...entries: (object | undefined)[]) => {
    await enterTwice()
    await form.goOn?.()
    await page.waitForTimeout(AGAIN) // what the second press records would come so late
    await expect.poll(recorded).toMatchObject(entries)
  }

  test.each(Object.entries(AFTER))('after %s', async (what, happens) => {
    const { name, gtin, id } = await make(form)
    const recorded = await begin(form)
    await open(name)
    await happens(gtin)
    await typeNumber()
    const refusal = what.endsWith('scan') && form.refusesAfterScan
    if (!refusal) return expectToRecord(recorded, form.says(id))
    await expectToRecord(recorded)
    await page.getByRole('alert').filter({ hasText: refusal }).waitFor()
  })

  test('after half a number for another one', async () => {
    const [other, { name, id }] = [await make(form), await make(form)]
    const recorded = await begin(form)
    await open(other.name)
    await page.keyboard.type('3', { delay: NEXT })
    await (form.leave ?? (() => press(page, 'Escape')))()
    await untilRead(page)
    await open(name)
    await typeNumber()
    await expectToRecord(recorded, form.says(id))
  })

  if (!form.assumes) return
  // Whoever has scanned may take that for what they typed.
  test('after a scan, Enter assumes nothing until another key is pressed', async () => {
    const { name, gtin, id } = await make(form)
    const recorded = await begin(form)
    await open(name)
    await scan(page, gtin)
    await untilRead(page)
    await enterTwice()
    await untilRead(page)
    await page.getByRole('dialog').getByRole('alert').waitFor()
    expect(await recorded()).toEqual([])
    await press(page, 'ArrowLeft')
    await expectToRecord(recorded, form.assumes?.(id))
  })
})
