/**
 * The receipt printer and the cash drawer that it kicks open.
 *
 * 1. One job is printed at a time, in the order asked. A drawer and the receipt after it are one job.
 * 2. The drawer opens once for each sale, return or movement of cash. Only after a kick that failed is it tried again.
 * 3. When the printer fails, the page gets an answer that says so, not an error: the sale stands.
 *
 * Which drawers and receipts were done is remembered for as long as the writer runs.
 */
import { ghanaCountryPack } from '@corvessa/country-pack-ghana'
import { type Core, DomainError, type ReceiptDocument, receiptActions } from '@corvessa/domain-core'
import { calendarDateAt, timeOfDayAt } from '@corvessa/domain-core/rules'
import {
  buildPurchaseOrder,
  buildReceipt,
  buildTestPrint,
  drawerKick,
  type PurchaseOrderPrint,
  purchaseOrderText,
  readEscPos,
  receiptHtml,
  whatsAppLink,
  whatsAppNumber,
} from '@corvessa/receipt'
import {
  type CashMovement,
  type HardwareAnswer,
  type HardwareRequest,
  type HardwareRequestOf,
  type HardwareSetup,
  type HardwareType,
  type PrintResult,
  printsThroughDriver,
  type ReceiptRef,
} from '../../shared/hardware.ts'
import { purchaseOrderTextWords, purchaseOrderWords, receiptWords } from '../../shared/paper-words.ts'
import { t } from '../../shared/texts/index.ts'
import { checkDrawerPin, checkSetup } from './hardware-file.ts'
import { type HardwarePorts, PrinterUnreachable } from './hardware-ports.ts'
import { listPrinters } from './printer-list.ts'

const NOT_SET_UP: PrintResult = { ok: false, problem: 'notSetUp', detail: 'No printer is set up on this PC.' }
const THROUGH_DRIVER: PrintResult = {
  ok: false,
  problem: 'throughDriver',
  detail: "The drawer can't open through the printer's driver.",
}

/** More payouts or repayments than a till takes in a day. */
const MOVEMENTS = { limit: 200 }

type Operations = { [Type in HardwareType]: (request: HardwareRequestOf<Type>) => Promise<HardwareAnswer<Type>> }

export const openHardware = (core: Core, { spooler, network, driver, store, share }: HardwarePorts) => {
  const done = new Set<string>()
  const failedKicks = new Set<string>()
  let lastJob: Promise<unknown> = Promise.resolve()

  const requireOwner = async (): Promise<void> => {
    if (!(await requirePerson()).owner) refuse('Only an Owner sets up the printer and drawer.')
  }
  const requirePerson = async () => {
    const person = await core.query({ type: 'session' })
    if (!person) throw new DomainError('notSignedIn', 'Nobody is signed in.')
    return person
  }

  const deliver = async ({ printer, paper }: HardwareSetup, bytes: Uint8Array): Promise<void> => {
    if (printer?.kind === 'network') await network.send(printer.host, printer.port, bytes)
    else if (printer?.driver) await driver.printPage(printer.name, receiptHtml(readEscPos(bytes), paper))
    else if (printer) await spooler.printRaw(printer.name, t('receipt.document'), bytes)
  }

  const print = async (setup: HardwareSetup, bytes: Uint8Array): Promise<PrintResult> => {
    if (!setup.printer) return NOT_SET_UP
    const job = lastJob.then(() => deliver(setup, bytes))
    lastJob = job.catch(() => {})
    try {
      await job
      return { ok: true }
    } catch (error) {
      const problem = error instanceof PrinterUnreachable ? 'unreachable' : 'failed'
      return { ok: false, problem, detail: error instanceof Error ? error.message : '' }
    }
  }

  /** Opens the drawer, and prints the receipt after it when there is one. */
  const kickWith = async (
    key: string,
    setup: HardwareSetup,
    receipt: Uint8Array = Uint8Array.of(),
  ): Promise<PrintResult> => {
    if (printsThroughDriver(setup)) return THROUGH_DRIVER
    if (setup.drawerPin === null) return NOT_SET_UP
    const result = await print(setup, Uint8Array.from([...drawerKick(setup.drawerPin), ...receipt]))
    if (result.ok || result.problem === 'notSetUp') failedKicks.delete(key)
    else failedKicks.add(key)
    return result
  }

  const kickAgain = async (key: string): Promise<PrintResult> => {
    if (!failedKicks.has(key)) refuse('The drawer opens again only after its kick failed.')
    return kickWith(key, store.read())
  }

  const markDone = (key: string, otherwise: string, code?: RefusalCode): void => {
    if (done.has(key)) refuse(otherwise, code)
    done.add(key)
  }

  const readReceipt = (ref: ReceiptRef): Promise<ReceiptDocument> =>
    ref.kind === 'return'
      ? core.query({ type: 'returnReceipt', returnId: ref.returnId })
      : core.query({ type: 'saleReceipt', saleId: ref.saleId })

  const receiptBytes = (receipt: ReceiptDocument, { paper }: HardwareSetup, copy = false) =>
    buildReceipt(receipt, { paper, words: receiptWords(), copy })

  /** Whether cash moved; refused when this till knows of no such movement. */
  const cashMovedIn = async (movement: CashMovement): Promise<boolean> => {
    const found = <Known>(known: Known | null | undefined): Known =>
      known || refuse('No such cash movement at this till.')
    switch (movement.kind) {
      case 'payout': {
        const { rows } = await core.query({ type: 'cashPayouts', ...MOVEMENTS })
        found(rows.find(({ payoutId }) => payoutId === movement.payoutId))
        return true
      }
      case 'repayment': {
        const { rows } = await core.query({ type: 'tillRepayments', ...MOVEMENTS })
        return found(rows.find(({ repaymentId }) => repaymentId === movement.repaymentId)).method === 'cash'
      }
      case 'void': {
        const receipt = await core.query({ type: 'saleReceipt', saleId: movement.saleId })
        found(receipt.voided)
        return paidBy('cash', receipt) > 0
      }
      case 'float':
      case 'count': {
        const till = await core.query({ type: 'tillSession' })
        const { openingFloat } = found(till?.tillSessionId === movement.tillSessionId ? till : null)
        return movement.kind === 'count' || openingFloat > 0
      }
      default:
        return false
    }
  }

  const readPharmacy = async () => {
    const settings = await core.query({ type: 'pharmacySettings' })
    const { pharmacyName: name, pharmacyAddress: address, pharmacyPhone: phone } = settings
    return { name, address, phone }
  }

  const readOrder = async (purchaseOrderId: string): Promise<PurchaseOrderPrint> => {
    const order = await core.query({ type: 'purchaseOrder', purchaseOrderId })
    const { timeZone } = ghanaCountryPack
    return {
      order,
      pharmacy: await readPharmacy(),
      date: calendarDateAt(order.createdAt, timeZone),
      time: timeOfDayAt(order.createdAt, timeZone),
    }
  }

  const operations: Operations = {
    hardwareSetup: async () => {
      await requirePerson()
      return store.read()
    },

    setHardware: async ({ setup }) => {
      await requireOwner()
      const checked = checkSetup(setup)
      store.write(checked)
      return checked
    },

    printers: async question => {
      await requireOwner()
      return listPrinters(await spooler.printers(), question)
    },

    testPrint: async () => {
      await requireOwner()
      const setup = store.read()
      return print(setup, buildTestPrint(await readPharmacy(), { paper: setup.paper, words: receiptWords() }))
    },

    testDrawer: async ({ pin }) => {
      await requireOwner()
      const setup = store.read()
      return printsThroughDriver(setup) ? THROUGH_DRIVER : print(setup, drawerKick(checkDrawerPin(pin)))
    },

    completed: async ({ receipt: ref }) => {
      const receipt = await readReceipt(ref)
      const key = keyOf(ref)
      markDone(key, "That Sale's drawer and receipt were done already.")
      const { receiptPrinting } = await core.query({ type: 'pharmacySettings' })
      const setup = store.read()
      const money = { cash: paidBy('cash', receipt), credit: paidBy('credit', receipt) }
      const actions = receiptActions(money, receiptPrinting)
      const opens = actions.openDrawer && setup.drawerPin !== null
      const bytes = actions.print ? receiptBytes(receipt, setup) : undefined
      if (opens && !printsThroughDriver(setup)) {
        const result = await kickWith(key, setup, bytes)
        return { drawer: result, receipt: bytes ? result : null }
      }
      return { drawer: opens ? THROUGH_DRIVER : null, receipt: bytes ? await print(setup, bytes) : null }
    },

    printReceipt: async ({ receipt: ref, copy, openDrawer }) => {
      const setup = store.read()
      const bytes = receiptBytes(await readReceipt(ref), setup, copy === true)
      const key = keyOf(ref)
      // The receipt is printed in any case. The drawer opens with it only when its last kick failed.
      const opens = openDrawer === true && failedKicks.has(key) && setup.drawerPin !== null
      return opens && !printsThroughDriver(setup) ? kickWith(key, setup, bytes) : print(setup, bytes)
    },

    openDrawer: async ({ receipt }) => {
      await readReceipt(receipt)
      return kickAgain(keyOf(receipt))
    },

    cashMoved: async ({ movement }) => {
      const moved = await cashMovedIn(movement)
      const key = movementKey(movement)
      const setup = store.read()
      if (setup.drawerPin === null) return null
      // The page asks again when somebody comes back to a count. Then a kick that failed is repeated, and where no printer can
      // open the drawer, that is said again.
      const mayHaveOpened = setup.printer && !printsThroughDriver(setup) && !failedKicks.has(key)
      if (!moved || mayHaveOpened) markDone(key, "That movement's drawer was done already.", 'drawerOpenedAlready')
      return moved ? kickWith(key, setup) : null
    },

    reopenDrawer: async ({ movement }) => {
      await cashMovedIn(movement)
      return kickAgain(movementKey(movement))
    },

    printPurchaseOrder: async ({ purchaseOrderId }) => {
      const setup = store.read()
      const words = { words: purchaseOrderWords(), receiptWords: receiptWords() }
      return print(setup, buildPurchaseOrder(await readOrder(purchaseOrderId), { paper: setup.paper, ...words }))
    },

    sharePurchaseOrder: async ({ purchaseOrderId, via }) => {
      if (via !== 'copy' && via !== 'whatsapp') throw new DomainError('invalidFilter', 'Shared by copy or WhatsApp.')
      const { order, pharmacy, date } = await readOrder(purchaseOrderId)
      const text = purchaseOrderText(order, pharmacy, date, purchaseOrderTextWords())
      if (via === 'copy') await share.copy(text)
      else await share.openLink(whatsAppLink(text, whatsAppNumber(order.supplierPhone, ghanaCountryPack.phone)))
      return { shared: true }
    },
  }
  const byType = new Map<unknown, (request: never) => Promise<unknown>>(Object.entries(operations))

  return {
    handle: async (request: HardwareRequest): Promise<unknown> => {
      const operation = byType.get(request?.type)
      if (!operation) throw new DomainError('unknownQuery', 'There is no such hardware request.')
      return operation(request as never)
    },
  }
}

const refuse = (message: string, code: RefusalCode = 'notPermitted'): never => {
  throw new DomainError(code, message)
}

const paidBy = (method: 'cash' | 'credit', { payments }: ReceiptDocument): number =>
  payments.filter(payment => payment.method === method).reduce((sum, { amount }) => sum + amount, 0)

const keyOf = (ref: ReceiptRef): string => (ref.kind === 'return' ? `return:${ref.returnId}` : `sale:${ref.saleId}`)

const movementKey = (movement: CashMovement): string => {
  switch (movement.kind) {
    case 'payout':
      return `payout:${movement.payoutId}`
    case 'repayment':
      return `repayment:${movement.repaymentId}`
    case 'void':
      return `void:${movement.saleId}`
    default:
      return `${movement.kind}:${movement.tillSessionId}`
  }
}
