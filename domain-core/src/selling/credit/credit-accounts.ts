/**
 * Customers who buy on credit: a person, a family or a firm. Each belongs to the pharmacy that added them, and is never
 * removed.
 *
 * What their adding says of them holds until it is changed; changes made on PCs apart are settled as settings, each detail
 * by itself.
 */
import { sql } from 'kysely'
import { prepared } from '../../database/prepared.ts'
import { latestStands, put } from '../../database/standing.ts'
import { bigint, index, orNull, type Row, table, text } from '../../database/table.ts'
import type { Db, Transaction } from '../../database/tables.ts'
import { asAdded, END } from '../../log/position.ts'
import { keepLimit } from '../../oversight/credit-rules.ts'
import type { Actor, RequireActor, WriteAs } from '../../people/actor.ts'
import { foldedName, nameColumns } from '../../people/names.ts'
import { CREDIT_LIMIT_PERMISSION } from '../../people/permissions.ts'
import { entryType } from '../../projections/entry-type.ts'
import { fields, isText, maybe, orNone } from '../../projections/payload-fields.ts'
import type { SettingKind } from '../../projections/setting-kind.ts'
import { isSum } from '../../vocabulary/ceilings.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { isBlank, optionalTin, TIN_MAX } from '../sales/sale-texts.ts'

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

/** The standing value of each detail, kept also while the account's own entry is still on its way. */
export const creditAccountSettings = table(
  'credit_account_settings',
  { credit_account_id: text, field: text, value: text, set_at: text },
  ['credit_account_id', 'field'],
)

interface Details {
  name: string
  phone: string | null
  tin: string | null
  /** Null is no limit; with nothing, all credit needs an approval. */
  creditLimit: number | null
}

const DETAILS = ['name', 'phone', 'tin', 'creditLimit'] as const satisfies (keyof Details)[]

export interface CreditAccountAdded extends Details {
  creditAccountId: string
  businessId: string
  homePharmacyId: string
  by: string
}

/** Only what was changed is there. */
export interface CreditAccountChanged extends Partial<Details> {
  creditAccountId: string
  by: string
}

/** Of whoever keeps accounts, sells on them or takes repayments. */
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
      addCreditAccount: async (account: Partial<Details> & { name: string }) => {
        const details: Details = {
          name: accountName(account.name),
          phone: accountPhone(account.phone),
          tin: accountTin(account.tin),
          creditLimit: accountLimit(account.creditLimit),
        }
        const creditAccountId = ids.next()
        await writeAs(CREDIT_PERMISSION, async (trx, add, actor) => {
          if (details.creditLimit !== null) requireLimitSetter(actor)
          await refuseTakenName(trx, pharmacyId, creditAccountId, details.name)
          const by = actor.staff.staffMemberId
          await add('creditAccountAdded', { creditAccountId, businessId, homePharmacyId: pharmacyId, ...details, by })
        })
        return { creditAccountId }
      },

      /** What is left out stays; a phone, TIN or limit that is null is cleared. */
      changeCreditAccount: async (asked: Partial<Details> & { creditAccountId: string }) => {
        const given: Partial<Details> = {
          ...(asked.name === undefined ? {} : { name: accountName(asked.name) }),
          ...(asked.phone === undefined ? {} : { phone: accountPhone(asked.phone) }),
          ...(asked.tin === undefined ? {} : { tin: accountTin(asked.tin) }),
          ...(asked.creditLimit === undefined ? {} : { creditLimit: accountLimit(asked.creditLimit) }),
        }
        await writeAs(CREDIT_PERMISSION, async (trx, add, actor) => {
          const held = await findCreditAccount(trx, pharmacyId, asked.creditAccountId)
          const { creditAccountId } = held
          const changed: Partial<Details> = Object.fromEntries(
            DETAILS.filter(detail => given[detail] !== undefined && given[detail] !== held[detail]).map(detail => [
              detail,
              given[detail],
            ]),
          )
          if (changed.creditLimit !== undefined) requireLimitSetter(actor)
          if (changed.name !== undefined) await refuseTakenName(trx, pharmacyId, creditAccountId, changed.name)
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

const invalid = (sentence: string): never => refuse('invalidCreditAccount', sentence)

const CREDIT_ACCOUNT_NAME_MAX = 80
const CREDIT_ACCOUNT_PHONE_MAX = 20

const accountName = (value: unknown): string => {
  const name = typeof value === 'string' ? value.trim() : ''
  return name !== '' && name.length <= CREDIT_ACCOUNT_NAME_MAX
    ? name
    : invalid(`A Credit Account needs a name, up to ${CREDIT_ACCOUNT_NAME_MAX} characters.`)
}

const accountPhone = (value: unknown): string | null => {
  if (isBlank(value)) return null
  const phone = typeof value === 'string' ? value.trim() : ''
  return phone.length <= CREDIT_ACCOUNT_PHONE_MAX && /^\+?\d[\d\s-]*$/.test(phone)
    ? phone
    : invalid('A phone number is digits, with spaces or dashes if you like.')
}

const accountTin = (value: unknown): string | null => {
  const tin = optionalTin(value)
  return tin === undefined ? invalid(`A TIN is letters, digits and dashes, up to ${TIN_MAX} characters.`) : tin
}

const accountLimit = (value: unknown): number | null => {
  if (value === undefined || value === null) return null
  return isSum(value) ? value : invalid('A credit limit is a whole number of minor units, zero or more.')
}

const requireLimitSetter = ({ permissions }: Actor): void => {
  if (!permissions.has(CREDIT_LIMIT_PERMISSION)) refuse('notPermitted', 'Only a manager can set a credit limit.')
}

const namesakeOf = prepared((db, p: { pharmacy: string; id: string; name: string }) =>
  db
    .selectFrom('credit_accounts')
    .select('id')
    .where('home_pharmacy_id', '=', p.pharmacy)
    .where('sort_name', '=', p.name)
    .where('id', '!=', p.id)
    .limit(sql.lit(1)),
)

const refuseTakenName = async (trx: Transaction, pharmacy: string, id: string, name: string): Promise<void> => {
  if (await namesakeOf.first(trx, { pharmacy, id, name: foldedName(name) })) {
    refuse('creditAccountNameTaken', `There is already a Credit Account called ${name}.`)
  }
}

/** As everyone reads an account. */
export interface CreditAccountView extends Details {
  creditAccountId: string
  /** What the customer owes; below zero the pharmacy owes them. */
  balance: number
  overLimit: boolean
  /** Sales on PCs apart took it over its limit: it gets no credit until it is back within it. */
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

/** An account of this pharmacy as it stands now; null when there is none, or none has been heard of. */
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
      await setDetails(trx, id, payload, asAdded(position))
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
    apply: (trx, { payload }, position) => setDetails(trx, payload.creditAccountId, payload, position),
  }),
}

const insertAccount = prepared((db, row: Row<typeof creditAccounts>) => db.insertInto('credit_accounts').values(row))

const setDetail = latestStands(creditAccountSettings, 'set_at')

const setDetails = async (trx: Transaction, id: string, details: Partial<Details>, position: string): Promise<void> => {
  for (const field of DETAILS) {
    if (details[field] === undefined) continue
    await setDetail(trx, { credit_account_id: id, field, value: JSON.stringify(details[field]), set_at: position })
  }
  await copyDetails(trx, id)
}

const detailsOf = prepared((db, p: { id: string }) =>
  db.selectFrom('credit_account_settings').select(['field', 'value']).where('credit_account_id', '=', p.id),
)

const putOnRow = prepared((db, { id, ...row }: Omit<Row<typeof creditAccounts>, 'business_id' | 'home_pharmacy_id'>) =>
  db.updateTable('credit_accounts').set(row).where('id', '=', id),
)

/** Puts what stands onto the account's row, once there is one: its adding brings all of its details. */
const copyDetails = async (trx: Transaction, id: string): Promise<void> => {
  const details = await detailsOf(trx, { id })
  if (details.length < DETAILS.length) return
  const standing = new Map(details.map(({ field, value }) => [field, JSON.parse(value)]))
  const [name, phone, tin, credit_limit] = DETAILS.map(detail => standing.get(detail))
  await putOnRow(trx, { id, ...nameColumns(name), phone, tin, credit_limit })
}

const standDetail = put(creditAccountSettings)

const nameOf = prepared((db, p: { id: string }) =>
  db.selectFrom('credit_accounts').select('name').where('id', '=', p.id),
)

export const creditAccountSettingKind: SettingKind = {
  fields: DETAILS,
  stand: async (trx, id, field, { value, position }) => {
    await standDetail(trx, { credit_account_id: id, field, value, set_at: position })
    await copyDetails(trx, id)
  },
  known: { by: 'name', read: async (trx, id) => (await nameOf.first(trx, { id }))?.name ?? null },
  history: {
    field: 'creditLimit',
    keep: (trx, id, { value, from, upTo }) => keepLimit(trx, id, { limit: JSON.parse(value), from, upTo }),
  },
}
