import type { TillDone } from '../../../kit/hardware/till-notice.tsx'
import { readSupplier, type Supplier } from '../supplier-reads.ts'

/** The notice of what was done, and the supplier as it stands now; null when that couldn't be read. */
export interface SupplierDone extends TillDone {
  supplier: Supplier | null
}

export const supplierDone = async (
  supplierId: string,
  text: string,
  drawer: TillDone['drawer'] = null,
): Promise<SupplierDone> => ({ text, drawer, supplier: await readSupplier(supplierId) })
