import { prepared } from '../database/prepared.ts'
import { patientSettingKind } from '../medicines/patients.ts'
import { pharmacySettingKind } from '../people/pharmacy-settings.ts'
import { roleSettingKind } from '../people/roles.ts'
import { staffRolesSettingKind } from '../people/staff-members.ts'
import type { SettingKind } from './setting-kind.ts'

const standProductSetting = prepared((db, p: { id: string; field: string; value: string; at: string }) =>
  db
    .updateTable('product_settings')
    .set({ value: p.value, set_at: p.at })
    .where('product_id', '=', p.id)
    .where('field', '=', p.field),
)

/** Every kind of thing that has settings, by the name under which entry types refer to it. */
export const settingKinds: ReadonlyMap<string, SettingKind> = new Map<string, SettingKind>(
  Object.entries({
    pharmacy: pharmacySettingKind,
    patient: patientSettingKind,
    role: roleSettingKind,
    staffRoles: staffRolesSettingKind,
    product: {
      fields: ['medicineClass', 'controlled', 'precursor', 'taxCategory'],
      stand: async (trx, id, field, { value, position }) =>
        void (await standProductSetting(trx, { id, field, value, at: position })),
      known: { by: 'productId' },
    },
  } satisfies Record<string, SettingKind>),
)
