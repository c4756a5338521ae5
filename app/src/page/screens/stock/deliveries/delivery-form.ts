/** The form of a delivery: as it is kept as a draft while somebody types, and as the command that it becomes. */
import { BATCH_NUMBER_MAX, type NewDelivery } from '@corvessa/domain-core/rules'
import { type RowOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { CURRENCY } from '../../../kit/formats/country.ts'
import { nameAndStrength } from '../../../kit/formats/labels.ts'
import { parseMoney } from '../../../kit/formats/money.ts'
import { isPlainObject } from '../../../kit/reads/drafts.ts'
import {
  isPackLevelList,
  largestPackLevel,
  type PackLevel,
  type PickedSupplier,
  packSizeOf,
  refreshStoredPacks,
  refreshStoredSupplier,
  storedSupplier,
  wholeQuantityOf,
} from '../supplier-reads.ts'

export interface DeliveryDraftLine {
  /** Unique within the form. */
  key: number
  stockItemId: string
  name: string
  baseUnit: string
  packLevels: readonly PackLevel[]
  packLevel: string
  quantityText: string
  batchNumber: string
  /** A calendar day, or an empty text. */
  expiry: string
  costText: string
}

export interface DeliveryDraft {
  /** The id of the new delivery. It stays the same, so that the delivery is recorded once, however often the form is sent. */
  deliveryId: string
  supplierInvoiceNumber: string
  supplier: PickedSupplier | null
  onCredit: boolean
  lines: readonly DeliveryDraftLine[]
}

export const newDeliveryForm = (): DeliveryDraft => ({
  deliveryId: crypto.randomUUID(),
  supplierInvoiceNumber: '',
  supplier: null,
  onCredit: false,
  lines: [],
})

export const deliveryFormIsEmpty = ({ supplierInvoiceNumber, supplier, onCredit, lines }: DeliveryDraft): boolean =>
  supplierInvoiceNumber === '' && supplier === null && !onCredit && lines.length === 0

export const nextLineKey = ({ lines }: Pick<DeliveryDraft, 'lines'>): number =>
  Math.max(0, ...lines.map(({ key }) => key)) + 1

type StockItem = Pick<RowOf<'searchStockItems'>, 'stockItemId' | 'name' | 'strength' | 'baseUnit' | 'packLevels'>

/** `packLevel` is the pack that it comes in; where nobody has named one, the largest. */
export const newDeliveryLine = (
  item: StockItem,
  key: number,
  packLevel = largestPackLevel(item.packLevels),
): DeliveryDraftLine => ({
  key,
  stockItemId: item.stockItemId,
  name: nameAndStrength(item),
  baseUnit: item.baseUnit,
  packLevels: item.packLevels.map(({ name, baseUnits }) => ({ name, baseUnits })),
  packLevel,
  quantityText: '',
  batchNumber: '',
  expiry: '',
  costText: '',
})

/** What a line adds to the stock, once its packs are typed. */
export const baseUnitsOf = (line: DeliveryDraftLine): number | null => {
  const quantity = wholeQuantityOf(line.quantityText)
  return quantity && quantity * (packSizeOf(line) ?? 0)
}

const lineCost = ({ quantityText, costText }: DeliveryDraftLine): number =>
  (wholeQuantityOf(quantityText) ?? 0) * (parseMoney(costText, CURRENCY) ?? 0)

export const deliveryTotal = ({ lines }: Pick<DeliveryDraft, 'lines'>): number =>
  lines.reduce((sum, line) => sum + lineCost(line), 0)

/** Lines that add nothing to what is owed, though the delivery is bought on credit. */
export const zeroCostLineCount = ({ onCredit, lines }: Pick<DeliveryDraft, 'onCredit' | 'lines'>): number =>
  onCredit ? lines.filter(({ costText }) => parseMoney(costText, CURRENCY) === 0).length : 0

/** Which box of a line a problem is about. */
const DELIVERY_PROBLEM_FIELDS = {
  quantity: 'quantityText',
  batchNumber: 'batchNumber',
  batchNumberLong: 'batchNumber',
  expiry: 'expiry',
  cost: 'costText',
  creditTotal: 'costText',
} as const

export type LineField = (typeof DELIVERY_PROBLEM_FIELDS)[keyof typeof DELIVERY_PROBLEM_FIELDS]

/** The name of a line's box, as `refuseForm` takes it. */
export const boxOfLine = (field: LineField, { key }: Pick<DeliveryDraftLine, 'key'>): string => `${field} ${key}`

export interface DeliveryProblem {
  problem: 'invoiceNumber' | 'supplier' | 'noLines' | keyof typeof DELIVERY_PROBLEM_FIELDS
  /** The number of the line, from 1. */
  line: number | null
  /** Which box is marked. */
  box: string
}

/** The command that records the delivery, or the first thing that is wrong. */
export const deliveryCommand = (form: DeliveryDraft): { delivery: NewDelivery } | DeliveryProblem => {
  const { deliveryId, supplier, onCredit } = form
  const supplierInvoiceNumber = form.supplierInvoiceNumber.trim()
  if (supplierInvoiceNumber === '') return { problem: 'invoiceNumber', line: null, box: 'invoiceNumber' }
  if (onCredit && !supplier) return { problem: 'supplier', line: null, box: 'supplier' }
  const [first] = form.lines
  if (!first) return { problem: 'noLines', line: null, box: 'find' }

  const lines: NewDelivery['lines'] = []
  for (const [place, line] of form.lines.entries()) {
    const wrong = (problem: keyof typeof DELIVERY_PROBLEM_FIELDS): DeliveryProblem => ({
      problem,
      line: place + 1,
      box: boxOfLine(DELIVERY_PROBLEM_FIELDS[problem], line),
    })
    const { stockItemId, packLevel, expiry } = line
    const quantity = wholeQuantityOf(line.quantityText)
    if (quantity === null) return wrong('quantity')
    const batchNumber = line.batchNumber.trim()
    if (batchNumber === '') return wrong('batchNumber')
    if (batchNumber.length > BATCH_NUMBER_MAX) return wrong('batchNumberLong')
    if (!/^\d{4}-\d{2}-\d{2}$/.test(expiry)) return wrong('expiry')
    const costPerPack = parseMoney(line.costText, CURRENCY)
    if (costPerPack === null) return wrong('cost')
    lines.push({ stockItemId, packLevel, quantity, batchNumber, expiry, costPerPack })
  }
  if (onCredit && deliveryTotal(form) === 0) {
    return { problem: 'creditTotal', line: null, box: boxOfLine('costText', first) }
  }
  return {
    delivery: {
      deliveryId,
      supplierInvoiceNumber,
      lines,
      ...(supplier && { supplierId: supplier.supplierId }),
      ...(onCredit && { onCredit }),
    },
  }
}

const LINE_TEXTS = [
  'stockItemId',
  'name',
  'baseUnit',
  'packLevel',
  'quantityText',
  'batchNumber',
  'expiry',
  'costText',
] as const

const isDeliveryLine = (value: unknown): value is DeliveryDraftLine =>
  isPlainObject(value) &&
  typeof value.key === 'number' &&
  isPackLevelList(value.packLevels) &&
  LINE_TEXTS.every(text => typeof value[text] === 'string')

/** Reads a form from a draft; null when the draft holds none. */
export const restoreDeliveryDraft = (body: unknown): DeliveryDraft | null => {
  if (!isPlainObject(body)) return null
  const { deliveryId, supplierInvoiceNumber, onCredit, lines } = body
  const supplier = storedSupplier(body.supplier)
  if (typeof deliveryId !== 'string' || typeof supplierInvoiceNumber !== 'string') return null
  if (typeof onCredit !== 'boolean' || supplier === undefined) return null
  if (!Array.isArray(lines) || !lines.every(isDeliveryLine)) return null
  return { deliveryId, supplierInvoiceNumber, supplier, onCredit, lines }
}

export interface KeptDelivery {
  form: DeliveryDraft | null
  /** The delivery that was recorded from the kept form, if its answer was lost. */
  recorded: { supplierInvoiceNumber: string; batchIds: string[] } | null
}

/** Reads the form as it was left. If its delivery is on record by now, the draft is cleared. */
export const readDeliveryDraft = async (): Promise<KeptDelivery> => {
  const form = restoreDeliveryDraft(await writerClient.draft({ type: 'read', draft: 'delivery' }))
  if (!form) return { form: null, recorded: null }
  const { deliveryId } = form
  const recorded = await writerClient.query({ type: 'recordedDelivery', deliveryId })
  if (!recorded) {
    const supplier = await refreshStoredSupplier(form.supplier)
    const lines = await refreshStoredPacks(form.lines, ({ stockItemId }) => ({ stockItemId }))
    return { form: { ...form, supplier, lines }, recorded }
  }
  await writerClient.draft({ type: 'clear', draft: 'delivery' })
  return { form: null, recorded }
}
