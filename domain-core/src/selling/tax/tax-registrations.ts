/**
 * Whether the pharmacy charges tax, under which number, and from which day on. An owner sets it; a pharmacy without any
 * registration charges none.
 *
 * 1. Whether a sale was charged tax is never stored, but decided whenever it is read: a registration that is heard of late
 *    counts for every sale after it.
 * 2. A registration reaches only sales positioned after it, whatever day it holds from. One whose day is still to come
 *    leaves the earlier one in force until then.
 * 3. Of several, the one made last counts: an owner who sets a new one replaces the one that they see, even if that came from
 *    a PC with a fast clock. Of registrations made apart, the later by position counts.
 */
import { type RawBuilder, sql } from 'kysely'
import { unindexed } from '../../database/dialect.ts'
import { prepared } from '../../database/prepared.ts'
import { bigint, integer, orNull, type Row, table, text } from '../../database/table.ts'
import type { Db, Transaction } from '../../database/tables.ts'
import { CLOCK_TOLERANCE_MS } from '../../log/append.ts'
import { deviceAt, END, orderAt } from '../../log/position.ts'
import type { Add } from '../../log/write-entries.ts'
import type { RequireActor, WriteAs } from '../../people/actor.ts'
import { appliesNothing, entryType } from '../../projections/entry-type.ts'
import { fields, isFlag, isText, orNone } from '../../projections/payload-fields.ts'
import { replacedBy } from '../../projections/standing-changes.ts'
import { isCalendarDate, startOfDay } from '../../vocabulary/calendar.ts'
import type { Unchecked } from '../../vocabulary/checks.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { optionalTin, tinOf } from '../sales/sale-texts.ts'

/** Every registration that the pharmacy ever gave, each counting from its own day. */
export const taxRegistrations = table(
  'tax_registrations',
  {
    pharmacy_id: text,
    position: text,
    tin: orNull(text),
    vat_registered: integer,
    from_date: text,
    /** An instant, not a position. */
    set_at: bigint,
    by: orNull(text),
    entry_id: text,
    hash: text,
    /** JSON list of the hashes of the entries whose registrations this one replaced. */
    replaces: text,
  },
  ['pharmacy_id', 'position'],
)

/** What an owner states. */
export interface Registered {
  /** The taxpayer's number; a pharmacy that charges tax has one. */
  tin: string | null
  vatRegistered: boolean
  /** A calendar day. */
  from: string
}

export interface TaxRegistrationSet extends Registered {
  pharmacyId: string
  /** Null when it came with the sign-up. */
  by: string | null
}

export interface TaxRegistration extends Registered {
  position: string
  setAt: number
  by: string | null
}

export interface TaxRegistrationsDeps {
  db: Db
  scope: Scope
  clock: { correctedNow(): number }
  timeZone: string
  writeAs: WriteAs
  requireActor: RequireActor
}

export const openTaxRegistrations = ({ db, scope, clock, timeZone, writeAs, requireActor }: TaxRegistrationsDeps) => {
  const { pharmacyId } = scope
  return {
    commands: {
      setTaxRegistration: async (registration: { vatRegistered: boolean; from: string; tin?: string | null }) => {
        const set = checkRegistration(registration)
        await writeAs('owner', async (trx, add, { staff }) => {
          const standing = (await readRegistrations(trx, pharmacyId)).at(-1)
          const isSame =
            standing?.tin === set.tin && standing.vatRegistered === set.vatRegistered && standing.from === set.from
          // A registration from a PC whose clock was ahead doesn't reach a sale of today. Recorded again, it does.
          const isAhead = standing && orderAt(standing.position) > clock.correctedNow() + CLOCK_TOLERANCE_MS
          if (!isSame || isAhead) await add('taxRegistrationSet', { pharmacyId, ...set, by: staff.staffMemberId })
        })
        return {}
      },
    },

    queries: {
      taxRegistration: async () => {
        await requireActor(db)
        const standing = (await readRegistrations(db, pharmacyId)).at(-1)
        if (!standing) return null
        const { tin, vatRegistered, from, setAt, by } = standing
        const byName = by === null ? null : ((await nameOf.first(db, { id: by }))?.name ?? null)
        return { tin, vatRegistered, from, setAt, byName }
      },
    },

    /** Whether a sale made at this time is charged tax. */
    chargedNow: async (trx: Transaction, now: number): Promise<boolean> =>
      chargedAt(await readRegistrations(trx, pharmacyId), END, now, timeZone) !== null,
  }
}

const nameOf = prepared((db, p: { id: string }) => db.selectFrom('staff_members').select('name').where('id', '=', p.id))

const checkRegistration = ({ vatRegistered, from, tin: number }: Unchecked<Registered>): Registered => {
  const invalid = (sentence: string) => refuse('invalidTaxRegistration', sentence)
  if (typeof vatRegistered !== 'boolean') return invalid('Say whether the Pharmacy is VAT-registered.')
  if (!isCalendarDate(from)) return invalid('The day it holds from is a calendar date, written YYYY-MM-DD.')
  const tin = optionalTin(number)
  if (tin === undefined) return invalid('A TIN is letters, digits and dashes, up to 20 characters.')
  if (vatRegistered && tin === null) return invalid('A VAT-registered Pharmacy needs its TIN.')
  return { tin, vatRegistered, from }
}

/**
 * Records the tax registration that was given at the sign-up, unless the pharmacy has one. If it has a mistake it is left
 * out, and doesn't stop the sign-up.
 */
export const openSignupTax =
  ({ pharmacyId }: Scope) =>
  async (trx: Transaction, add: Add, given: unknown): Promise<void> => {
    const registration = signupRegistration(given)
    if (!registration || (await readRegistrations(trx, pharmacyId)).length > 0) return
    await add('taxRegistrationSet', { pharmacyId, ...registration, by: null })
  }

const signupRegistration = (given: unknown): Registered | null => {
  if (typeof given !== 'object' || given === null) return null
  const { tin, registeredOn }: { tin?: unknown; registeredOn?: unknown } = given
  try {
    return checkRegistration({ vatRegistered: true, from: registeredOn, tin })
  } catch {
    return null
  }
}

const isSet = fields<TaxRegistrationSet>({
  pharmacyId: isText,
  tin: orNone(isText),
  vatRegistered: isFlag,
  from: isCalendarDate,
  by: orNone(isText),
})

const insertRegistration = prepared((db, row: Row<typeof taxRegistrations>) =>
  db.insertInto('tax_registrations').values(row),
)

export const taxRegistrationEntries = {
  taxRegistrationSet: entryType<TaxRegistrationSet>({
    version: 1,
    needs: 'owner',
    // All registrations stay, each with those that it replaced, since it depends on the sale which one counts.
    changes: { subject: ({ pharmacyId }) => ({ kind: 'taxRegistration', id: pharmacyId }), stand: appliesNothing },
    activity: ({ by, tin, vatRegistered, from }) => ({
      activityType: 'settings',
      staffMemberId: by,
      subject: tin,
      note: `${vatRegistered ? 'vatRegistered' : 'notVatRegistered'} ${from}`,
    }),
    apply: async (trx, { id, hash, pharmacyId, correctedTime, payload }, position) => {
      const { tin, vatRegistered, from, by } = payload
      const isTin = tin === null ? !vatRegistered : tinOf(tin) === tin
      if (!isSet(payload) || !isTin || payload.pharmacyId !== pharmacyId) throw new Error('Not a Tax Registration.')
      await insertRegistration(trx, {
        pharmacy_id: pharmacyId,
        position,
        tin,
        vat_registered: Number(vatRegistered),
        from_date: from,
        set_at: correctedTime,
        by,
        entry_id: id,
        hash,
        replaces: JSON.stringify(replacedBy(payload)),
      })
    },
  }),
}

const registrationsOf = prepared((db, p: { pharmacy: string }) =>
  db.selectFrom('tax_registrations').selectAll().where('pharmacy_id', '=', p.pharmacy).orderBy('position'),
)

/** All registrations, in the order in which they were made: the last one counts. */
export const readRegistrations = async (db: Db, pharmacyId: string): Promise<TaxRegistration[]> =>
  inOrderMade(await registrationsOf(db, { pharmacy: pharmacyId })).map(row => ({
    position: row.position,
    tin: row.tin,
    vatRegistered: row.vat_registered === 1,
    from: row.from_date,
    setAt: row.set_at,
    by: row.by,
  }))

type Made = Pick<Row<typeof taxRegistrations>, 'position' | 'hash' | 'replaces'>

/**
 * Puts registrations in the order in which they were made. The last one is found first, then the one before it, and so on:
 * each time the latest by position that none of the others left has replaced. Nearly always the order by position, in which
 * they are given, is right already.
 */
const inOrderMade = <R extends Made>(byPosition: readonly R[]): readonly R[] => {
  const placeOf = new Map(byPosition.map(({ hash }, place) => [hash, place]))
  const replacedBefore = byPosition.map(({ replaces }) =>
    (JSON.parse(replaces) as string[]).flatMap(hash => placeOf.get(hash) ?? []),
  )
  if (replacedBefore.every((replaced, place) => replaced.every(other => other < place))) return byPosition
  const left = new Set(byPosition.keys())
  const isReplaced = (place: number) =>
    [...left].some(
      other =>
        replacedBefore[other]!.includes(place) ||
        (other > place && deviceAt(byPosition[other]!.position) === deviceAt(byPosition[place]!.position)),
    )
  const made: R[] = []
  while (left.size > 0) {
    const latestFirst = [...left].sort((a, b) => b - a)
    const last = latestFirst.find(place => !isReplaced(place)) ?? latestFirst[0]!
    left.delete(last)
    made.unshift(byPosition[last]!)
  }
  return made
}

/** The registration under which a sale at that position, completed at that time, was charged tax; null when it was not. */
export const chargedAt = (
  registrations: readonly TaxRegistration[],
  position: string,
  time: number,
  timeZone: string,
): TaxRegistration | null => {
  const holding = registrations.findLast(
    registration => registration.position < position && startOfDay(registration.from, timeZone) <= time,
  )
  return holding?.vatRegistered ? holding : null
}

/** The same as a condition on rows, by the columns that hold their position and time. No index on these columns is used. */
export const chargedWhere = (
  db: Db,
  registrations: readonly TaxRegistration[],
  { position, time }: { position: string; time: string },
  timeZone: string,
): RawBuilder<boolean> => {
  const holds = registrations.map(
    ({ position: at, from }) =>
      sql<boolean>`(${unindexed(db, sql.ref(position))} > ${at}
        and ${unindexed(db, sql.ref(time))} >= ${startOfDay(from, timeZone)})`,
  )
  const charged = registrations.flatMap(({ vatRegistered }, place) =>
    vatRegistered
      ? [sql`(${sql.join([holds[place], ...holds.slice(place + 1).map(later => sql`not ${later}`)], sql` and `)})`]
      : [],
  )
  return charged.length > 0 ? sql<boolean>`(${sql.join(charged, sql` or `)})` : sql<boolean>`1 = 0`
}
