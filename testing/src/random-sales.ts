import { setTimeout as wait } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { ghanaCatalogueFixture } from '@corvessa/country-pack-ghana'
import type { Browser, Page } from 'playwright-core'
import { chanceOf } from './chance.ts'
import { openCounterPage, type StandIns } from './counter-page.ts'
import {
  ACCOUNTS,
  fullName,
  listed,
  PATIENTS,
  type Sale,
  SHELF,
  type TypedSale,
  typeSale,
  WARNING,
} from './selling-habits.ts'
import { openStaffedPcs } from './staffed-pcs.ts'
import { openTypist, type Typist } from './typist.ts'

/**
 * Three people sell at one counter, one after the other, each at a pace of their own, while the records take up to 900 ms for
 * each answer. In the end every sale must be on record once, as it was typed, and stock, cash and accounts must come out. Nobody
 * was warned who had forgotten nothing.
 */
export interface JudgedSale {
  /** From one key to the next. */
  keyMs: number
  /** Null when it is on record as it was typed. Else what is there instead, and all that was pressed at this counter. */
  fault: string | null
}

const PEOPLE = 3
const FLOAT = 10_000
const ON_SHELF = 1000

export const typeRandomSales = async (browser: Browser, seed: number): Promise<JudgedSale[]> => {
  const chance = chanceOf(seed)
  const layout = chance.pick(['drawer', 'inline'] as const)
  const shop = await openShop(layout)
  const { answer, atRest } = slowly(shop.answer, seed)
  const status = { kind: 'ready', registered: false, ownerToSetUp: null } as const
  const page = await openCounterPage(browser, { status, answer })
  page.setDefaultTimeout(20_000)
  const person = await openTypist(page, chance)
  const typed: { keyMs: number; sale: TypedSale | string }[] = []
  try {
    await signIn(person)
    const warnings = await countWarnings(page)
    for (let at = 0; at < PEOPLE; at++) {
      const keyMs = 40 + chance.below(411)
      person.sitDown(keyMs)
      // Something that they waited for may never have come.
      const sale = await typeSale({ person, page, chance, layout, atRest }).catch((error: Error) => error.message)
      typed.push({ keyMs, sale })
      if (typeof sale === 'string') break
      if (chance.below(2) === 0) await person.type('…')
    }
    await atRest()
    const recorded = await shop.sales()
    const sums = difference(sumsOf(typed.map(({ sale }) => sale)), {
      ...(await shop.sums()),
      warnings: await warnings(),
    })
    const judged = typed.map(({ keyMs, sale }, at) => {
      const fault = difference(withoutWarnings(sale), recorded[at]) ?? (at === PEOPLE - 1 ? sums : null)
      return { keyMs, fault: fault && `${person.pressed()}\nSale ${at + 1}\n${fault}` }
    })
    // What is left of a sale that went wrong is in the way of the next.
    const wrong = judged.findIndex(({ fault }) => fault !== null)
    return wrong < 0 ? judged : judged.slice(0, wrong + 1)
  } finally {
    await page.close()
    await shop.pc.close()
  }
}

const difference = (typed: unknown, recorded: unknown): string | null =>
  isDeepStrictEqual(typed, recorded) ? null : `typed    ${JSON.stringify(typed)}\nrecorded ${JSON.stringify(recorded)}`

const withoutWarnings = (sale: TypedSale | string): Sale | string => {
  if (typeof sale === 'string') return sale
  const { warnings: _, ...recorded } = sale
  return recorded
}

/** Answers how often the payment has said from now on that something is missing. */
const countWarnings = async (page: Page) => {
  const count = await page.evaluateHandle(words => {
    const seen = { times: 0, shown: false }
    new MutationObserver(() => {
      const shown = document.querySelector(`[data-warns*="${words}"]`) !== null
      if (shown && !seen.shown) seen.times++
      seen.shown = shown
    }).observe(document, { attributes: true, childList: true, subtree: true })
    return seen
  }, WARNING)
  return () => count.evaluate(({ times }) => times)
}

type Answer = StandIns['answer']

/** Each answer takes its time: as long as before, when a seed is tried again. */
const slowly = (answer: Answer, seed: number) => {
  let waiting = 0
  let restsSince = 0
  return {
    answer: async (request: Parameters<Answer>[0]) => {
      waiting++
      try {
        const answered = await answer(request)
        await wait(chanceOf(seed + JSON.stringify(request).length).below(900))
        return answered
      } finally {
        waiting--
        restsSince = Date.now()
      }
    },
    /** Once nothing is asked for a while. */
    atRest: async () => {
      restsSince = Date.now()
      while (waiting > 0 || Date.now() < restsSince + 500) await wait(50)
    },
  }
}

const signIn = async (person: Typist) => {
  person.sitDown(100)
  await person.type('…Esi Owusu', 'esi', 'Enter', '6283', 'Enter')
  await person.type('…Open the till', `${FLOAT / 100}`, 'Enter', '…Tap a tile, type or scan to start a Sale')
}

/** What all of them together take from each shelf, put on account, and leave in the till. */
const sumsOf = (typed: readonly (TypedSale | string)[]) => {
  const sales = typed.filter(sale => typeof sale !== 'string')
  const lines = sales.flatMap(sale => sale.lines)
  const payments = sales.flatMap(sale => sale.payments)
  const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0)
  return {
    sales: sales.length,
    sold: SHELF.map(one => sum(lines.filter(({ name }) => name === fullName(one)).map(({ quantity }) => quantity))),
    owed: sum(payments.filter(({ account }) => account !== null).map(({ amount }) => amount)),
    cash: FLOAT + sum(payments.filter(({ method }) => method === 'cash').map(({ amount }) => amount)),
    warnings: sum(sales.map(({ warnings }) => warnings)),
  }
}

const openShop = async (paymentLayout: 'drawer' | 'inline') => {
  const [pc] = await openStaffedPcs('ka')
  const { core } = pc
  const stocked: { stockItemId: string; baseUnits: number }[] = []
  await core.loadMasterCatalogue(ghanaCatalogueFixture)
  for (const product of SHELF) {
    const { packLevel, price } = product
    const { productId, packLevels } = listed(product)
    const { stockItemId } = await core.execute({ type: 'addStockItem', productId, prices: [{ packLevel, price }] })
    const line = {
      stockItemId,
      packLevel,
      quantity: ON_SHELF,
      batchNumber: 'B1',
      expiry: '2028-01-31',
      costPerPack: 100,
    }
    await core.execute({ type: 'recordDelivery', supplierInvoiceNumber: 'INV 1', lines: [line] })
    stocked.push({ stockItemId, baseUnits: packLevels.find(({ name }) => name === packLevel)!.baseUnits })
  }
  for (const name of ACCOUNTS) await core.execute({ type: 'addCreditAccount', name })
  for (const name of PATIENTS) await core.execute({ type: 'addPatient', name })
  await core.execute({ type: 'setPharmacySettings', paymentLayout })
  await core.execute({ type: 'signOut' })

  /** The sales whose receipt was asked for. */
  const prints: string[] = []
  const answer: Answer = request => {
    if (request.kind === 'execute') return core.execute(request.command as Parameters<typeof core.execute>[0])
    if (request.kind === 'query') return core.query(request.query as Parameters<typeof core.query>[0])
    if (request.kind !== 'hardware') return undefined
    const asked = request.request
    if (asked.type === 'printReceipt' && asked.receipt.kind === 'sale') prints.push(asked.receipt.saleId)
    return asked.type === 'completed' ? { drawer: null, receipt: null } : { ok: true }
  }

  const accounts = async () => (await core.query({ type: 'creditAccounts' })).rows

  /** What is on record of a sale. */
  const readSale = async (saleId: string): Promise<Sale> => {
    const { lines, payments } = await core.query({ type: 'sale', saleId })
    const owing = await accounts()
    const record = (await core.query({ type: 'dispensingRecords' })).rows.find(one => one.saleId === saleId)
    return {
      lines: lines.map(({ stockItemId, quantity, unitPrice, entered }) => {
        const product = SHELF[stocked.findIndex(one => one.stockItemId === stockItemId)]!
        return { name: fullName(product), quantity, unitPrice, entered }
      }),
      payments: payments.map(({ method, amount, tendered, reference, creditAccountId }) => {
        const account = owing.find(one => one.creditAccountId === creditAccountId)?.name ?? null
        return { method, amount, tendered, reference, account }
      }),
      dispensed: record
        ? {
            patientName: record.patientName,
            prescriber: record.prescriber,
            prescriptionReference: record.prescriptionReference,
            noPrescription: record.noPrescription,
          }
        : null,
      printed: prints.filter(id => id === saleId).length,
    }
  }

  return {
    pc,
    answer,
    sales: async (): Promise<Sale[]> => {
      await pc.signIn('owner')
      const { rows } = await core.query({ type: 'tillSales' })
      return Promise.all(rows.toReversed().map(({ saleId }) => readSale(saleId)))
    },
    sums: async () => {
      const sold = stocked.map(async ({ stockItemId, baseUnits }) => {
        return ON_SHELF - (await core.query({ type: 'stockItemQuantity', stockItemId })) / baseUnits
      })
      const owed = (await accounts()).reduce((sum, { balance }) => sum + balance, 0)
      const { total: sales } = await core.query({ type: 'tillSales' })
      const { expectedCash } = await core.execute({ type: 'closeTillSession', countedCash: 0 })
      return { sales, sold: await Promise.all(sold), owed, cash: expectedCash }
    },
  }
}
