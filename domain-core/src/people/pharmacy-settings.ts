/**
 * How a pharmacy wants to work: its details on receipts, its limits and its habits. All its PCs share them.
 *
 * Owners change every setting. People who approve stock changes may change three, by which stock is managed.
 */

import { prepared } from '../database/prepared.ts'
import { latestStands } from '../database/standing.ts'
import { type Row, table, text } from '../database/table.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { isValidOn, readRegistration } from '../medicines/registrations.ts'
import { mainPcOf } from '../oversight/retirements.ts'
import { entryType } from '../projections/entry-type.ts'
import { fields, isText } from '../projections/payload-fields.ts'
import type { SettingKind } from '../projections/setting-kind.ts'
import { refuse } from '../vocabulary/refusal.ts'
import type { Scope } from '../vocabulary/scope.ts'
import type { RequireOwner, WriteAs } from './actor.ts'
import {
  checkSettings,
  DEFAULT_PHARMACY_SETTINGS,
  isManagerSetting,
  type PharmacySettings,
  settingNames,
  storedSetting,
} from './setting-values.ts'
import { findStaffHere } from './staff-members.ts'

/** Only fields that were ever set have a row, with the value that counts. All others take their defaults. */
export const pharmacySettings = table(
  'pharmacy_settings',
  { pharmacy_id: text, field: text, value: text, set_at: text },
  ['pharmacy_id', 'field'],
)

/** Has only the settings that change. */
export interface PharmacySettingsSet extends Partial<PharmacySettings> {
  pharmacyId: string
  by: string
  /** Added by the writer of entries. */
  seen?: unknown
}

export interface PharmacySettingsDeps {
  db: Db
  scope: Scope
  writeAs: WriteAs
  requireOwner: RequireOwner
  today: () => string
}

export const openPharmacySettings = (deps: PharmacySettingsDeps) => {
  const { db, scope, writeAs, requireOwner, today } = deps
  const { pharmacyId } = scope

  return {
    commands: {
      /** Settings that are left out keep their value. */
      setPharmacySettings: async (command: Partial<PharmacySettings>) => {
        const given = checkSettings(command)
        await writeAs(null, async (trx, add, actor) => {
          const isManagers = settingNames(given).every(isManagerSetting)
          if (!isManagers || !actor.permissions.has('approveStockChanges')) requireOwner(actor)
          const { settings, leadDays } = await readStored(trx, pharmacyId)
          const superintendent = given.superintendentPharmacistId ?? null
          if (superintendent !== null) await checkSuperintendent(trx, scope, superintendent, today())
          refuseLongLead(given, settings, leadDays)
          const current = { ...settings, expiryCheckLeadDays: leadDays }
          const changed = settingNames(given).filter(name => given[name] !== current[name])
          if (changed.length === 0) return
          const changes = Object.fromEntries(changed.map(name => [name, given[name]]))
          await add('pharmacySettingsSet', { pharmacyId, ...changes, by: actor.staff.staffMemberId })
        })
        return {}
      },
    },

    queries: {
      /** For anyone, signed in or not. A Main PC that was replaced is the one that stands in for it now. */
      pharmacySettings: async (): Promise<PharmacySettings> => {
        const settings = await readPharmacySettings(db, pharmacyId)
        return { ...settings, mainPc: await mainPcOf(db, settings.mainPc) }
      },
    },
  }
}

/**
 * Refuses a lead time of the expiry check that is longer than the Expiring soon window. PCs that were apart may have set the
 * two like that; this is no reason to refuse a change of other settings.
 */
const refuseLongLead = (
  given: Partial<PharmacySettings>,
  settings: PharmacySettings,
  storedLead: number | null,
): void => {
  if (given.expiringSoonDays === undefined && given.expiryCheckLeadDays === undefined) return
  const window = given.expiringSoonDays ?? settings.expiringSoonDays
  const lead = given.expiryCheckLeadDays ?? storedLead
  if (lead === null || lead <= window) return
  refuse(
    'invalidSetting',
    given.expiryCheckLeadDays === undefined
      ? `The Expiring soon window can't be shorter than the Expiry Check lead time (${lead} days): lower the lead time too.`
      : `The Expiry Check lead time can't be longer than the Expiring soon window (${window} days).`,
  )
}

const checkSuperintendent = async (
  trx: Transaction,
  scope: Scope,
  staffMemberId: string,
  today: string,
): Promise<void> => {
  const staff = await findStaffHere(trx, scope, staffMemberId)
  const registration = await readRegistration(trx, staffMemberId)
  if (!registration) return refuse('notAPharmacist', `${staff.name} holds no Pharmacist Registration.`)
  if (!isValidOn(registration, today)) {
    refuse('registrationExpired', `${staff.name}'s Pharmacist Registration has expired.`)
  }
}

const storedSettings = prepared((db, p: { pharmacy: string }) =>
  db.selectFrom('pharmacy_settings').select(['field', 'value']).where('pharmacy_id', '=', p.pharmacy),
)

/**
 * The settings, and the lead time as it was stored; null when nobody ever set it. In the settings it is never longer than the
 * Expiring soon window.
 */
const readStored = async (
  db: Db,
  pharmacyId: string,
): Promise<{ settings: PharmacySettings; leadDays: number | null }> => {
  const stored: Partial<PharmacySettings> = {}
  for (const { field, value } of await storedSettings(db, { pharmacy: pharmacyId })) {
    Object.assign(stored, storedSetting(field, JSON.parse(value)))
  }
  const settings = { ...DEFAULT_PHARMACY_SETTINGS, ...stored }
  const expiryCheckLeadDays = Math.min(settings.expiryCheckLeadDays, settings.expiringSoonDays)
  return { settings: { ...settings, expiryCheckLeadDays }, leadDays: stored.expiryCheckLeadDays ?? null }
}

export const readPharmacySettings = async (db: Db, pharmacyId: string): Promise<PharmacySettings> =>
  (await readStored(db, pharmacyId)).settings

const setField = latestStands(pharmacySettings, 'set_at')

const standField = prepared((db, p: Row<typeof pharmacySettings>) =>
  db
    .updateTable('pharmacy_settings')
    .set({ value: p.value, set_at: p.set_at })
    .where('pharmacy_id', '=', p.pharmacy_id)
    .where('field', '=', p.field),
)

export const pharmacySettingKind: SettingKind = {
  fields: Object.keys(DEFAULT_PHARMACY_SETTINGS),
  stand: async (trx, id, field, { value, position }) => {
    await standField(trx, { pharmacy_id: id, field, value, set_at: position })
  },
  known: { by: 'nothing' },
}

export const pharmacySettingsEntries = {
  pharmacySettingsSet: entryType<PharmacySettingsSet>({
    version: 9,
    // The settings themselves are checked when they are read. So an invalid one doesn't spoil the others.
    carries: fields<Pick<PharmacySettingsSet, 'pharmacyId' | 'by'>>({
      pharmacyId: isText,
      by: isText,
    }),
    needs: ({ pharmacyId: _, by: __, seen: ___, ...set }) => {
      const names = Object.keys(set)
      return names.length > 0 && names.every(isManagerSetting) ? 'approveStockChanges' : 'owner'
    },
    settings: { kind: 'pharmacy', id: ({ pharmacyId }) => pharmacyId },
    activity: ({ by }) => ({ activityType: 'settings', staffMemberId: by }),
    apply: async (trx, { payload: { pharmacyId, by: _, seen: __, ...set } }, position) => {
      for (const [field, value] of Object.entries(set)) {
        if (value === undefined) continue
        await setField(trx, { pharmacy_id: pharmacyId, field, value: JSON.stringify(value), set_at: position })
      }
    },
  }),
}
