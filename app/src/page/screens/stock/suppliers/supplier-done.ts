import type { TillDone } from '../../../kit/hardware/till-notice.tsx'
import { readSupplier, type Supplier } from '../supplier-reads.ts'

/** What was done, and the supplier as they stand after that; null when that could not be read. */
export interface SupplierDone extends TillDone {
  supplier: Supplier | null
}

export const supplierDone = async (
  supplierId: string,
  text: string,
  drawer: TillDone['drawer'] = null,
): Promise<SupplierDone> => ({ text, drawer, supplier: await readSupplier(supplierId) })
