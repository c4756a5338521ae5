/** Suppliers for forms, and what the drafts of deliveries and orders have in common. */
import type { AnswerOf } from '../../kit/clients/writer-client.ts'
import { errorCodeOf, writerClient } from '../../kit/clients/writer-client.ts'
import { isPlainObject } from '../../kit/reads/drafts.ts'

export type Supplier = AnswerOf<'supplier'>

/** What a form shows of a supplier. Only the id is ever sent. */
export type PickedSupplier = Pick<Supplier, 'supplierId' | 'name' | 'balance'>

export const pickedSupplier = ({ supplierId, name, balance }: PickedSupplier): PickedSupplier => ({
  supplierId,
  name,
  balance,
})

/** Reads a supplier; null when that fails. */
export const readSupplier = (supplierId: string): Promise<Supplier | null> =>
  writerClient.query({ type: 'supplier', supplierId }).catch(() => null)

/** Reads the supplier of a draft: null when it has none, undefined when the draft is unreadable there. */
export const storedSupplier = (value: unknown): PickedSupplier | null | undefined => {
  if (value === null) return null
  if (!isPlainObject(value)) return undefined
  const { supplierId, name, balance } = value
  if (typeof supplierId !== 'string' || typeof name !== 'string' || typeof balance !== 'number') return undefined
  return { supplierId, name, balance }
}

/** Reads the supplier of a draft again; null when it no longer exists. */
export const refreshStoredSupplier = async (stored: PickedSupplier | null): Promise<PickedSupplier | null> => {
  if (stored === null) return null
  try {
    return pickedSupplier(await writerClient.query({ type: 'supplier', supplierId: stored.supplierId }))
  } catch (error) {
    // After any other failure the whole draft can be read again, and then still has its supplier.
    if (errorCodeOf(error) !== 'unknownSupplier') throw error
    return null
  }
}

export interface PackLevel {
  name: string
  baseUnits: number
}

export const isPackLevelList = (value: unknown): value is PackLevel[] =>
  Array.isArray(value) &&
  value.every(level => isPlainObject(level) && typeof level.name === 'string' && typeof level.baseUnits === 'number')

/** The pack that goods usually come in; empty for a product without packs. */
export const largestPackLevel = (levels: readonly PackLevel[]): string =>
  levels.reduce<PackLevel | null>(
    (largest, level) => (level.baseUnits > (largest?.baseUnits ?? 0) ? level : largest),
    null,
  )?.name ?? ''

interface PackedLine {
  packLevels: readonly PackLevel[]
  packLevel: string
}

/** How many base units the chosen pack of a line holds. */
export const packSizeOf = ({ packLevels, packLevel }: PackedLine): number | undefined =>
  packLevels.find(({ name }) => name === packLevel)?.baseUnits

/**
 * Gives the lines of a draft the packs that their products have now: others may have been decided on since. A pack that
 * only has another name stays chosen.
 */
export const refreshStoredPacks = <Line extends PackedLine>(
  lines: readonly Line[],
  productOf: (line: Line) => { productId: string } | { stockItemId: string },
): Promise<Line[]> =>
  Promise.all(
    lines.map(async line => {
      const product = await writerClient.query({ type: 'product', ...productOf(line) }).catch(() => null)
      if (!product) return line
      const { packLevels } = product
      const size = packSizeOf(line)
      const chosen =
        packLevels.find(({ name }) => name === line.packLevel) ?? packLevels.find(({ baseUnits }) => baseUnits === size)
      return { ...line, packLevels, packLevel: chosen?.name ?? largestPackLevel(packLevels) }
    }),
  )

/** A number of packs as it was typed: whole, and at least one. */
export const wholeQuantityOf = (text: string): number | null => {
  const quantity = /^\d+$/.test(text.trim()) ? Number(text) : 0
  return quantity >= 1 && Number.isSafeInteger(quantity) ? quantity : null
}
