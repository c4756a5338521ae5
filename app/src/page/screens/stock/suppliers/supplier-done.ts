import type { TillDone } from '../../../kit/hardware/till-notice.tsx'
import { readSupplier, type Supplier } from '../supplier-reads.ts'

/** What the screen says was done, and the supplier as they are now; null when they could not be read again. */
export interface SupplierDone extends TillDone {
  supplier: Supplier | null
}

export const supplierDone = async (
  supplierId: string,
  text: string,
  drawer: TillDone['drawer'] = null,
): Promise<SupplierDone> => ({ text, drawer, supplier: await readSupplier(supplierId) })
