/** The busy demo's suppliers: what they delivered, what they were paid, and what is on order. */
import type { Core } from '@corvessa/domain-core'
import { mobileNumber, numbered } from './busy-names.ts'
import { dateIn } from './demo-stock.ts'

const SUPPLIERS = 40
const PURCHASE_ORDERS = 45

/** `stocked` holds the ids of stock items that are sold by the bottle. */
export const seedSupplierHistory = async (core: Core, now: number, stocked: string[]): Promise<void> => {
  const { rows: products } = await core.query({ type: 'products', limit: 20 })
  const suppliers: string[] = []
  for (let at = 0; at < SUPPLIERS; at++) {
    const name = `Wholesaler ${numbered(at, 2)}`
    const { supplierId } = await core.execute({ type: 'addSupplier', name, phone: mobileNumber(at) })
    suppliers.push(supplierId)
    const line = {
      stockItemId: stocked[at % stocked.length]!,
      packLevel: 'bottle',
      quantity: 10 + (at % 7),
      batchNumber: `WH${numbered(at, 3)}`,
      expiry: dateIn(now, 400 + at),
      costPerPack: 800 + 15 * at,
    }
    const supplierInvoiceNumber = `WH-${numbered(at, 3)}`
    await core.execute({ type: 'recordDelivery', supplierInvoiceNumber, lines: [line], supplierId, onCredit: true })
    if (at % 3 !== 0) continue
    const paid = {
      amount: 2000 + 100 * at,
      method: at % 2 === 0 ? 'momo' : 'bank',
      reference: `TX${400_000 + at}`,
    } as const
    await core.execute({ type: 'recordSupplierPayment', supplierId, ...paid })
  }
  for (let at = 0; at < PURCHASE_ORDERS; at++) {
    const lines = [0, 1, 2].map(line => {
      const { productId, packLevels } = products[(at + 5 * line) % products.length]!
      return { productId, packLevel: packLevels.at(-1)!.name, quantity: 1 + (at % 6) }
    })
    await core.execute({ type: 'createPurchaseOrder', supplierId: suppliers[at % SUPPLIERS]!, lines })
  }
}
