/** The form of a purchase order: as it is kept as a draft while somebody types, and as the command that it becomes. */
import type { NewPurchaseOrder } from '@corvessa/domain-core/rules'
import { type AnswerOf, errorCodeOf, type RowOf, writerClient } from '../../../../kit/clients/writer-client.ts'
import { nameAndStrength } from '../../../../kit/formats/labels.ts'
import { isPlainObject } from '../../../../kit/reads/drafts.ts'
import {
  isPackLevelList,
  largestPackLevel,
  type PackLevel,
  type PickedSupplier,
  refreshStoredPacks,
  refreshStoredSupplier,
  storedSupplier,
  wholeQuantityOf,
} from '../../supplier-reads.ts'
import { type Suggestion, suggestedPacks } from './running-low.ts'

export interface PurchaseOrderDraftLine {
  productId: string
  name: string
  baseUnit: string
  packLevels: readonly PackLevel[]
  packLevel: string
  quantityText: string
}

export interface PurchaseOrderDraft {
  /** The id of the new order. It stays the same, so that the order is made once, however often the form is sent. */
  purchaseOrderId: string
  supplier: PickedSupplier | null
  /** Each product has one line. */
  lines: readonly PurchaseOrderDraftLine[]
  note: string
}

export const newOrderForm = (supplier: PickedSupplier | null): PurchaseOrderDraft => ({
  purchaseOrderId: crypto.randomUUID(),
  supplier,
  lines: [],
  note: '',
})

/** A form with nothing but a supplier counts as empty, since that is soon picked again. */
export const orderFormIsEmpty = ({ lines, note }: PurchaseOrderDraft): boolean => lines.length === 0 && note === ''

const addLine = (form: PurchaseOrderDraft, line: PurchaseOrderDraftLine): PurchaseOrderDraft =>
  form.lines.some(({ productId }) => productId === line.productId) ? form : { ...form, lines: [...form.lines, line] }

type Product = Pick<RowOf<'searchProducts'>, 'productId' | 'name' | 'strength' | 'baseUnit' | 'packLevels'>

const lineOf = (product: Product, packLevel: string, quantity: number): PurchaseOrderDraftLine => ({
  productId: product.productId,
  name: nameAndStrength(product),
  baseUnit: product.baseUnit,
  packLevels: product.packLevels.map(({ name, baseUnits }) => ({ name, baseUnits })),
  packLevel,
  quantityText: String(quantity),
})

export const addOrderLine = (form: PurchaseOrderDraft, product: Product): PurchaseOrderDraft =>
  addLine(form, lineOf(product, largestPackLevel(product.packLevels), 1))

/** Adds stock items that run low, in the suggested packs. */
export const addSuggestedLines = (form: PurchaseOrderDraft, suggestions: readonly Suggestion[]): PurchaseOrderDraft =>
  suggestions.reduce((now, suggestion) => {
    const { packLevel, packs } = suggestedPacks(suggestion)
    return addLine(now, lineOf(suggestion, packLevel, packs))
  }, form)

export interface OrderProblem {
  problem: 'supplier' | 'noLines' | 'quantity'
  /** The number of the line, from 1. */
  line: number
  /** The name of the box to mark. The quantity box of a line has the id of its product. */
  box: string
}

/** The command that makes the order, or the first thing that is wrong. */
export const purchaseOrderCommand = (form: PurchaseOrderDraft): { order: NewPurchaseOrder } | OrderProblem => {
  const { purchaseOrderId, supplier } = form
  const note = form.note.trim()
  if (!supplier) return { problem: 'supplier', line: 0, box: 'supplier' }
  if (form.lines.length === 0) return { problem: 'noLines', line: 0, box: 'find' }
  const lines: NewPurchaseOrder['lines'] = []
  for (const [place, { productId, packLevel, quantityText }] of form.lines.entries()) {
    const quantity = wholeQuantityOf(quantityText)
    if (quantity === null) return { problem: 'quantity', line: place + 1, box: productId }
    lines.push({ productId, packLevel, quantity })
  }
  return { order: { purchaseOrderId, supplierId: supplier.supplierId, lines, ...(note && { note }) } }
}

const LINE_TEXTS = ['productId', 'name', 'baseUnit', 'packLevel', 'quantityText'] as const

const isOrderLine = (value: unknown): value is PurchaseOrderDraftLine =>
  isPlainObject(value) && isPackLevelList(value.packLevels) && LINE_TEXTS.every(text => typeof value[text] === 'string')

/** Reads a form from a draft; null when the draft holds none. */
export const checkOrderDraft = (body: unknown): PurchaseOrderDraft | null => {
  if (!isPlainObject(body)) return null
  const { purchaseOrderId, lines, note } = body
  const supplier = storedSupplier(body.supplier)
  if (typeof purchaseOrderId !== 'string' || typeof note !== 'string' || supplier === undefined) return null
  return Array.isArray(lines) && lines.every(isOrderLine) ? { purchaseOrderId, supplier, lines, note } : null
}

export interface KeptOrder {
  form: PurchaseOrderDraft | null
  /** The order that was made from the kept form, if its answer was lost. */
  made: AnswerOf<'purchaseOrder'> | null
}

/** Reads the form as it was left. If its order is made by now, the draft is cleared. */
export const readOrderDraft = async (): Promise<KeptOrder> => {
  const form = checkOrderDraft(await writerClient.draft({ type: 'read', draft: 'purchaseOrder' }))
  if (!form) return { form: null, made: null }
  const { purchaseOrderId } = form
  const made = await writerClient.query({ type: 'purchaseOrder', purchaseOrderId }).catch((error: unknown) => {
    if (errorCodeOf(error) !== 'unknownPurchaseOrder') throw error
    return null
  })
  if (!made) {
    const supplier = await refreshStoredSupplier(form.supplier)
    const lines = await refreshStoredPacks(form.lines, ({ productId }) => ({ productId }))
    return { form: { ...form, supplier, lines }, made }
  }
  await writerClient.draft({ type: 'clear', draft: 'purchaseOrder' })
  return { form: null, made }
}
