/**
 * Customers who buy on credit: a person, a family or a firm. Each belongs to the pharmacy that added them, and is never
 * removed.
 */
import { sql } from 'kysely'
import { prepared } from '../../database/prepared.ts'
import { bigint, index, orNull, type Row, table, text } from '../../database/table.ts'
import type { Db } from '../../database/tables.ts'
import { asAdded, END } from '../../log/position.ts'
import { formId } from '../../log/sent-again.ts'
import { keepLimit } from '../../oversight/credit-rules.ts'
import type { Actor, RequireActor, WriteAs } from '../../people/actor.ts'
import { contactName, contactPhone, contactsOf } from '../../people/contacts.ts'
import { nameColumns } from '../../people/names.ts'
import { CREDIT_LIMIT_PERMISSION } from '../../people/permissions.ts'
import { entryType } from '../../projections/entry-type.ts'
import { fields, isText, maybe, orNone } from '../../projections/payload-fields.ts'
import type { SettingKind } from '../../projections/setting-kind.ts'
import { isSum } from '../../vocabulary/ceilings.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { optionalTin, TIN_MAX } from '../sales/sale-texts.ts'
import { CREDIT_ACCOUNT_NAME_MAX, CREDIT_ACCOUNT_PHONE_MAX } from './credit-account-rules.ts'

export const creditAccounts = table(
  'credit_accounts',
  {
    id: text,
    business_id: text,
    home_pharmacy_id: text,
    name: text,
    sort_name: text,
    phone: orNull(text),
    tin: orNull(text),
    /** Null is no limit. */
    credit_limit: orNull(bigint),
    search: text,
  },
  ['id'],
  { indexes: [index('credit_accounts_home', ['home_pharmacy_id', 'sort_name'])] },
)

/** The value that counts for each detail. A change may come from another PC before the entry that adds the account. */
export const creditAccountSettings = table(
  'credit_account_settings',
  { credit_account_id: text, field: text, value: text, set_at: text },
  ['credit_account_id', 'field'],
)

interface Details {
  name: string
  phone: string | null
  tin: string | null
  /** Null is no limit. At zero, the customer can't owe anything without an approval. */
  creditLimit: number | null
}

export interface CreditAccountAdded extends Details {
  creditAccountId: string
  businessId: string
  homePharmacyId: string
  by: string
}

/** Has only the changed fields. */
export interface CreditAccountChanged extends Partial<Details> {
  creditAccountId: string
  by: string
}

const invalid = (sentence: string): never => refuse('invalidCreditAccount', sentence)

const contacts = contactsOf<Details>({
  unique: { called: 'Credit Account', taken: 'creditAccountNameTaken' },
  rows: creditAccounts,
  settings: creditAccountSettings,
  checks: {
    name: typed => contactName(typed, 'invalidCreditAccount', 'A Credit Account', CREDIT_ACCOUNT_NAME_MAX),
    phone: typed => contactPhone(typed, 'invalidCreditAccount', CREDIT_ACCOUNT_PHONE_MAX),
    tin: typed => {
      const tin = optionalTin(typed)
      return tin === undefined ? invalid(`A TIN is letters, digits and dashes, up to ${TIN_MAX} characters.`) : tin
    },
    creditLimit: typed => {
      if (typed === undefined || typed === null) return null
      return isSum(typed) ? typed : invalid('A credit limit is a whole number of minor units, zero or more.')
    },
  },
  columns: ({ name, phone, tin, creditLimit }) => ({ ...nameColumns(name), phone, tin, credit_limit: creditLimit }),
})

/** The permission for keeping accounts, selling on credit and taking repayments. */
export const CREDIT_PERMISSION = 'sellOnCredit'

export interface CreditAccountsDeps {
  db: Db
  scope: Scope
  ids: { next(): string }
  writeAs: WriteAs
  requireActor: RequireActor
}

export const openCreditAccounts = ({ db, scope, ids, writeAs, requireActor }: CreditAccountsDeps) => {
  const { businessId, pharmacyId } = scope

  return {
    commands: {
      addCreditAccount: async (
        account: Partial<Details> & {
          /** Made by the form: sent again under the same id, it is added once. */
          creditAccountId?: string
          name: string
        },
      ) => {
        const details = contacts.checked(account)
        const creditAccountId = formId(account.creditAccountId, ids)
        await writeAs(CREDIT_PERMISSION, async (trx, add, actor) => {
          if (details.creditLimit !== null) requireLimitSetter(actor)
          if (await contacts.isAddedAlready(trx, creditAccountId, details)) return
          await contacts.refuseTakenName(trx, pharmacyId, creditAccountId, details.name)
          const by = actor.staff.staffMemberId
          await add('creditAccountAdded', { creditAccountId, businessId, homePharmacyId: pharmacyId, ...details, by })
        })
        return { creditAccountId }
      },

      /** Fields that are left out keep their value; a phone, TIN or limit that is null is cleared. */
      changeCreditAccount: async (asked: Partial<Details> & { creditAccountId: string }) => {
        const given = contacts.checkedChange(asked)
        await writeAs(CREDIT_PERMISSION, async (trx, add, actor) => {
          const held = await findCreditAccount(trx, pharmacyId, asked.creditAccountId)
          const { creditAccountId } = held
          const changed = contacts.changed(held, given)
          if (changed.creditLimit !== undefined) requireLimitSetter(actor)
          if (changed.name !== undefined) await contacts.refuseTakenName(trx, pharmacyId, creditAccountId, changed.name)
          if (Object.keys(changed).length === 0) return
          await add('creditAccountChanged', { creditAccountId, ...changed, by: actor.staff.staffMemberId })
        })
        return {}
      },
    },

    queries: {
      creditAccount: async ({ creditAccountId }: { creditAccountId: string }): Promise<CreditAccountView> => {
        await requireActor(db, CREDIT_PERMISSION)
        return findCreditAccount(db, pharmacyId, creditAccountId)
      },
    },
  }
}

const requireLimitSetter = ({ permissions }: Actor): void => {
  if (!permissions.has(CREDIT_LIMIT_PERMISSION)) refuse('notPermitted', 'Only a manager can set a credit limit.')
}

/** An account as it stands now, with what it owes. */
export interface CreditAccountView extends Details {
  creditAccountId: string
  /** What the customer owes; below zero the pharmacy owes them. */
  balance: number
  overLimit: boolean
  /**
   * Sales on PCs that were apart took the account over its limit. It gets no more credit until it is within the limit again.
   */
  blocked: boolean
  lastUsedAt: number | null
}

/** The accounts of a pharmacy, with what each owes. */
export const creditAccountsOf = (db: Db, pharmacyId: string) =>
  db
    .selectFrom('credit_accounts')
    .leftJoin('credit_balances as owed', 'owed.credit_account_id', 'credit_accounts.id')
    .leftJoin('credit_blocks as block', join =>
      join.onRef('block.credit_account_id', '=', 'credit_accounts.id').on('block.until', '=', sql.lit(END)),
    )
    .select(['credit_accounts.id', 'name', 'phone', 'tin', 'credit_limit', 'last_used_at', 'block.until as blocked'])
    .select(({ fn, lit }) => fn.coalesce('owed.balance', lit(0)).as('balance'))
    .where('home_pharmacy_id', '=', pharmacyId)

type AccountRow = Awaited<ReturnType<ReturnType<typeof creditAccountsOf>['executeTakeFirstOrThrow']>>

export const creditAccountView = (row: AccountRow): CreditAccountView => ({
  creditAccountId: row.id,
  name: row.name,
  phone: row.phone,
  tin: row.tin,
  creditLimit: row.credit_limit,
  balance: row.balance,
  overLimit: row.credit_limit !== null && row.balance > row.credit_limit,
  blocked: row.blocked !== null,
  lastUsedAt: row.last_used_at,
})

const accountOf = prepared((db, p: { pharmacy: string; id: string }) =>
  creditAccountsOf(db, p.pharmacy).where('credit_accounts.id', '=', p.id),
)

/** An account of this pharmacy as it stands now; null when this PC knows of none. */
export const readCreditAccount = async (db: Db, pharmacyId: string, id: unknown): Promise<CreditAccountView | null> => {
  const found = typeof id === 'string' && (await accountOf.first(db, { pharmacy: pharmacyId, id }))
  return found ? creditAccountView(found) : null
}

export const findCreditAccount = async (db: Db, pharmacyId: string, id: unknown): Promise<CreditAccountView> =>
  (await readCreditAccount(db, pharmacyId, id)) ?? refuse('unknownCreditAccount', `No Credit Account ${id} here.`)

export const creditAccountEntries = {
  creditAccountAdded: entryType<CreditAccountAdded>({
    version: 1,
    carries: fields<CreditAccountAdded>({
      creditAccountId: isText,
      businessId: isText,
      homePharmacyId: isText,
      name: isText,
      phone: orNone(isText),
      tin: orNone(isText),
      creditLimit: orNone(isSum),
      by: isText,
    }),
    needs: CREDIT_PERMISSION,
    introduces: ({ payload: { creditAccountId } }) => [{ kind: 'creditAccount', id: creditAccountId }],
    activity: ({ by, creditAccountId }) => ({ activityType: 'credit', staffMemberId: by, creditAccountId }),
    apply: async (trx, { payload }, position) => {
      const { creditAccountId: id, businessId, homePharmacyId, name, phone, tin, creditLimit } = payload
      const home = { business_id: businessId, home_pharmacy_id: homePharmacyId }
      await insertAccount(trx, { id, ...home, ...nameColumns(name), phone, tin, credit_limit: creditLimit })
      await contacts.setDetails(trx, id, payload, asAdded(position))
      await keepLimit(trx, id, { limit: creditLimit, from: asAdded(position) })
    },
  }),

  creditAccountChanged: entryType<CreditAccountChanged>({
    version: 2,
    carries: fields<CreditAccountChanged>({
      creditAccountId: isText,
      name: maybe(isText),
      phone: maybe(orNone(isText)),
      tin: maybe(orNone(isText)),
      creditLimit: maybe(orNone(isSum)),
      by: isText,
    }),
    needs: CREDIT_PERMISSION,
    settings: { kind: 'creditAccount', id: ({ creditAccountId }) => creditAccountId },
    activity: ({ by, creditAccountId }) => ({ activityType: 'credit', staffMemberId: by, creditAccountId }),
    apply: (trx, { payload }, position) => contacts.setDetails(trx, payload.creditAccountId, payload, position),
  }),
}

const insertAccount = prepared((db, row: Row<typeof creditAccounts>) => db.insertInto('credit_accounts').values(row))

export const creditAccountSettingKind: SettingKind = {
  ...contacts.settingKind,
  history: {
    field: 'creditLimit',
    keep: (trx, id, { value, from, upTo }) => keepLimit(trx, id, { limit: JSON.parse(value), from, upTo }),
  },
}
