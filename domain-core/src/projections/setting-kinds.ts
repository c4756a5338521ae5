import { productSettingKind } from '../catalogue/contributions.ts'
import { tileSettingKind } from '../catalogue/tile-placements.ts'
import { patientSettingKind } from '../medicines/patients.ts'
import { pharmacySettingKind } from '../people/pharmacy-settings.ts'
import { roleSettingKind } from '../people/roles.ts'
import { staffRolesSettingKind } from '../people/staff-members.ts'
import { creditAccountSettingKind } from '../selling/credit/credit-accounts.ts'
import { batchSettingKind } from '../stock/batches/batch-settings.ts'
import { stockItemSettingKind } from '../stock/orders/reorder-levels.ts'
import { supplierSettingKind } from '../stock/suppliers/suppliers.ts'
import type { SettingKind } from './setting-kind.ts'

/** Every kind of thing with settings, by the name that entry types use for it. */
export const settingKinds: ReadonlyMap<string, SettingKind> = new Map(
  Object.entries({
    pharmacy: pharmacySettingKind,
    patient: patientSettingKind,
    creditAccount: creditAccountSettingKind,
    supplier: supplierSettingKind,
    role: roleSettingKind,
    staffRoles: staffRolesSettingKind,
    product: productSettingKind,
    batch: batchSettingKind,
    stockItem: stockItemSettingKind,
    tile: tileSettingKind,
  }),
)
