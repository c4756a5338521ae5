/**
 * Opening a till with its float, and counting and closing it. A PC has one open till at most, and money only goes into
 * its own; a retired PC may have left one open, which another PC then counts.
 *
 * Of several closes of one session the first by position stands, and the others are flagged. What a till should hold is
 * told by its close alone, so that the cash is counted blind.
 */
import type { CountryPack } from '@corvessa/country-pack-ghana'
import { sql } from 'kysely'
import { prepared } from '../../database/prepared.ts'
import type { Row } from '../../database/table.ts'
import type { Db, Transaction } from '../../database/tables.ts'
import type { Entry } from '../../log/entry.ts'
import { deviceAt } from '../../log/position.ts'
import type { Add } from '../../log/write-entries.ts'
import { flagDerived, unflagDerived } from '../../oversight/exceptions.ts'
import { holdsRetirement } from '../../oversight/retirements.ts'
import type { Actor, RequireActor, WriteAs } from '../../people/actor.ts'
import { entryType } from '../../projections/entry-type.ts'
import { fields, isText, isWhole, listOf, maybe, orNone } from '../../projections/payload-fields.ts'
import { isSum } from '../../vocabulary/ceilings.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { readMomoPaymentsMissingReference } from '../payments/momo-references.ts'
import { type CashCount, checkCount } from './till-count.ts'
import { countTillSales, readTillTakings, type TillTakings } from './till-takings.ts'
import { handoverDue, readOpenTillSession, type tillCloses } from './tills.ts'

export interface TillSessionOpened {
  tillSessionId: string
  staffMemberId: string
  openingFloat: number
}

/** Early ones lack some of the takings. */
export interface TillSessionClosed extends Pick<TillTakings, 'cashSales'>, Partial<Omit<TillTakings, 'cashSales'>> {
  tillSessionId: string
  openingFloat: number
  expectedCash: number
  countedCash: number
  /** Counted less expected. */
  variance: number
  /** Whose till it was. */
  openedBy: string
  /** Who counted it: at a handover, the next person. */
  staffMemberId: string
  count: CashCount | null
  /** The PC whose till it is, where another counted it. */
  retiredDeviceId?: string
}

export interface TillSessionsDeps {
  db: Db
  scope: Scope
  device: { id: string }
  clock: { correctedNow(): number }
  ids: { next(): string }
  countryPack: CountryPack
  writeAs: WriteAs
  requireActor: RequireActor
  signedIn: (db: Db) => Promise<Actor | null>
  signOut: () => void
  /** Pharmacists go off duty with the till that they came on with. */
  endDutyForTill: (trx: Transaction, add: Add, tillSessionId: string, by: string) => Promise<void>
}

export const openTillSessions = (deps: TillSessionsDeps) => {
  const { db, scope, device, clock, ids, countryPack, writeAs, requireActor, signedIn, signOut, endDutyForTill } = deps

  /** This PC, or the retired one that is named. */
  const pcOfTill = async (at: Db, retired: unknown): Promise<string> => {
    if (notNamed(retired)) return device.id
    if (typeof retired === 'string' && (await holdsRetirement(at, retired))) return retired
    return refuse('notRetired', "Only a retired PC's till is counted from another PC.")
  }

  return {
    commands: {
      openTillSession: async ({ openingFloat }: { openingFloat: number }) => {
        if (!isSum(openingFloat)) {
          refuse('invalidAmount', 'The opening float is a whole number of minor units, zero or more.')
        }
        const tillSessionId = ids.next()
        await writeAs('sell', async (trx, add, { staff: { staffMemberId } }) => {
          if (await readOpenTillSession(trx, device.id)) refuse('tillSessionAlreadyOpen', 'The till is already open.')
          await add('tillSessionOpened', { tillSessionId, staffMemberId, openingFloat })
        })
        return { tillSessionId }
      },

      closeTillSession: async (command: {
        countedCash: number
        count?: CashCount | null
        retiredDeviceId?: string | null
      }) => {
        const { countedCash, count } = checkCount(command, countryPack.currency.notes)
        const { retiredDeviceId: retired } = command
        const closed = await writeAs(notNamed(retired) ? 'sell' : 'receiveAlerts', async (trx, add, { staff }) => {
          const pc = await pcOfTill(trx, retired)
          const till = await readOpenTillSession(trx, pc)
          if (!till) return refuse('noOpenTillSession', "The till isn't open.")
          const { tillSessionId, openingFloat, openedBy } = till
          const takings = await readTillTakings(trx, tillSessionId)
          const { cashSales, cashRepayments, cashPayouts, cashRefunds } = takings
          const expectedCash = openingFloat + cashSales + cashRepayments - cashPayouts - cashRefunds
          const sums = { openingFloat, ...takings, expectedCash, countedCash, variance: countedCash - expectedCash }
          const { staffMemberId } = staff
          const ofAnother = notNamed(retired) ? {} : { retiredDeviceId: pc }
          await add('tillSessionClosed', { tillSessionId, ...sums, openedBy, staffMemberId, count, ...ofAnother })
          await endDutyForTill(trx, add, tillSessionId, staffMemberId)
          const payments = (await readMomoPaymentsMissingReference(trx, tillSessionId)).map(
            ({ paymentId, saleId, receiptNumber, amount }) => ({ paymentId, saleId, receiptNumber, amount }),
          )
          const amount = payments.reduce((sum, payment) => sum + payment.amount, 0)
          if (payments.length > 0) {
            await add('momoReferencesMissing', { tillSessionId, openedBy, by: staffMemberId, payments, amount })
          }
          const momoReferencesMissing = { count: payments.length, amount }
          return { tillSessionId, ...sums, closedAt: clock.correctedNow(), momoReferencesMissing }
        })
        // The next person signs in before they open a till.
        if (notNamed(retired)) signOut()
        return closed
      },
    },

    queries: {
      tillSession: async ({ retiredDeviceId: retired }: { retiredDeviceId?: string | null }) => {
        if (!notNamed(retired)) await requireActor(db, 'receiveAlerts')
        const till = await readOpenTillSession(db, await pcOfTill(db, retired))
        if (!till) return null
        const { tillSessionId, openedAt, openedBy, openingFloat } = till
        const viewer = await signedIn(db)
        return {
          tillSessionId,
          openedAt,
          openedBy,
          openedByName: await readName(db, openedBy),
          openingFloat,
          saleCount: await countTillSales(db, tillSessionId),
          handoverDue: viewer !== null && (await handoverDue(db, scope.pharmacyId, till, viewer)),
        }
      },

      /** Of the till that is open at this PC. */
      momoPaymentsMissingReference: async () => {
        await requireActor(db, 'sell')
        const till = await readOpenTillSession(db, device.id)
        return till ? readMomoPaymentsMissingReference(db, till.tillSessionId) : []
      },

      /** Of this PC. */
      lastTillClose: async () => {
        const last = await lastCloseOf.first(db, { deviceId: device.id })
        if (!last) return null
        const { closed_at: closedAt, closed_by: closedBy, counted_cash: countedCash } = last
        return { closedAt, closedBy, closedByName: await readName(db, closedBy), countedCash }
      },
    },
  }
}

const notNamed = (retiredDeviceId: unknown): boolean => retiredDeviceId === undefined || retiredDeviceId === null

const nameOf = prepared((db, p: { id: string }) => db.selectFrom('staff_members').select('name').where('id', '=', p.id))

const readName = async (db: Db, staffMemberId: string): Promise<string> =>
  (await nameOf.first(db, { id: staffMemberId }))?.name ?? ''

/** A PC's tills follow one another in its chain, also where its clock was off when one was closed. */
const lastCloseOf = prepared((db, p: { deviceId: string }) =>
  db
    .selectFrom('till_sessions')
    .select(['closed_at', 'closed_by', 'counted_cash'])
    .where('device_id', '=', p.deviceId)
    .where('closed_at', 'is not', null)
    .where('opened_position', 'is not', null)
    .orderBy('opened_position', 'desc')
    .limit(sql.lit(1))
    .$narrowType<{ closed_at: number; closed_by: string; counted_cash: number }>(),
)

const isCashCount = fields<CashCount>({
  notes: listOf(fields<CashCount['notes'][number]>({ note: isWhole, count: isWhole })),
  coins: isWhole,
})

export const tillSessionEntries = {
  tillSessionOpened: entryType<TillSessionOpened>({
    version: 1,
    carries: fields<TillSessionOpened>({ tillSessionId: isText, staffMemberId: isText, openingFloat: isSum }),
    needs: 'sell',
    doer: ({ staffMemberId }) => staffMemberId,
    activity: ({ staffMemberId, openingFloat }) => ({ activityType: 'till', staffMemberId, amount: openingFloat }),
    apply: async (trx, { pharmacyId, deviceId, correctedTime, payload }, position) => {
      await openSession(trx, {
        id: payload.tillSessionId,
        pharmacy_id: pharmacyId,
        device_id: deviceId,
        opened_by: payload.staffMemberId,
        opened_at: correctedTime,
        opening_float: payload.openingFloat,
        opened_position: position,
      })
    },
  }),

  tillSessionClosed: entryType<TillSessionClosed>({
    version: 4,
    carries: fields<TillSessionClosed>({
      tillSessionId: isText,
      openingFloat: isWhole,
      cashSales: isWhole,
      cashRepayments: maybe(isWhole),
      cashPayouts: maybe(isWhole),
      cashRefunds: maybe(isWhole),
      expectedCash: isWhole,
      countedCash: isSum,
      variance: isWhole,
      openedBy: isText,
      staffMemberId: isText,
      count: orNone(isCashCount),
      retiredDeviceId: maybe(isText),
    }),
    needs: ({ retiredDeviceId }) => (retiredDeviceId === undefined ? 'sell' : 'receiveAlerts'),
    doer: ({ staffMemberId }) => staffMemberId,
    exception: ({ payload: { variance, openedBy, staffMemberId } }) =>
      variance === 0 ? null : { kind: 'tillVariance', staffMemberId: openedBy, by: staffMemberId, amount: variance },
    activity: ({ staffMemberId, openedBy, variance }) => ({
      activityType: 'till',
      staffMemberId,
      about: openedBy,
      amount: variance,
    }),
    apply: async (trx, { id, pharmacyId, deviceId, correctedTime, payload }, position) => {
      const { tillSessionId, staffMemberId, expectedCash, countedCash, variance } = payload
      await addClose(trx, {
        entry_id: id,
        till_session_id: tillSessionId,
        position,
        closed_by: staffMemberId,
        closed_at: correctedTime,
        expected_cash: expectedCash,
        counted_cash: countedCash,
        variance,
      })
      await nameSession(trx, { id: tillSessionId, pharmacy_id: pharmacyId, device_id: deviceId })
    },
  }),
}

/** What is known of a session once it is opened; of several openings, which only a broken PC makes, the earliest. */
const openSession = prepared(
  (
    db,
    row: {
      id: string
      pharmacy_id: string
      device_id: string
      opened_by: string
      opened_at: number
      opening_float: number
      opened_position: string
    },
  ) =>
    db
      .insertInto('till_sessions')
      .values(row)
      .onConflict(conflict =>
        conflict
          .column('id')
          .doUpdateSet(({ ref }) => ({
            pharmacy_id: ref('excluded.pharmacy_id'),
            device_id: ref('excluded.device_id'),
            opened_by: ref('excluded.opened_by'),
            opened_at: ref('excluded.opened_at'),
            opening_float: ref('excluded.opening_float'),
            opened_position: ref('excluded.opened_position'),
          }))
          .where(({ eb, or, ref }) =>
            or([
              eb('till_sessions.opened_position', 'is', null),
              eb('till_sessions.opened_position', '>', ref('excluded.opened_position')),
            ]),
          ),
      ),
)

const nameSession = prepared((db, row: { id: string; pharmacy_id: string; device_id: string }) =>
  db
    .insertInto('till_sessions')
    .values(row)
    .onConflict(conflict => conflict.doNothing()),
)

const addClose = prepared((db, row: Row<typeof tillCloses>) =>
  db
    .insertInto('till_closes')
    .values(row)
    .onConflict(conflict => conflict.doNothing()),
)

const firstCloses = prepared((db, p: { session: string }) =>
  db
    .selectFrom('till_closes')
    .selectAll()
    .where('till_session_id', '=', p.session)
    .orderBy('position')
    .limit(sql.lit(2)),
)

const countCloses = prepared((db, p: { session: string }) =>
  db
    .selectFrom('till_closes')
    .select(({ fn }) => fn.countAll<number>().as('count'))
    .where('till_session_id', '=', p.session),
)

const closeSession = prepared((db, p: Row<typeof tillCloses> & { device: string }) =>
  db
    .updateTable('till_sessions')
    .set(({ eb }) => ({
      closed_by: p.closed_by,
      closed_at: p.closed_at,
      expected_cash: p.expected_cash,
      counted_cash: p.counted_cash,
      variance: p.variance,
      device_id: eb.case().when('opened_position', 'is', null).then(p.device).else(eb.ref('device_id')).end(),
    }))
    .where('id', '=', p.till_session_id),
)

const closedTwiceId = (tillSessionId: string): string => `tillClosedTwice:${tillSessionId}`

/**
 * The first close stands with its variance. Those after it make one flag, at the second, which tells both counts. Runs
 * once the close has raised its own exception.
 */
export const settleTillCloses = async (trx: Transaction, { id, type, payload }: Entry): Promise<void> => {
  if (type !== 'tillSessionClosed') return
  const { tillSessionId: session } = payload as TillSessionClosed
  const [first, second] = await firstCloses(trx, { session })
  if (!first) return
  await closeSession(trx, { ...first, device: deviceAt(first.position) })
  if (!second) return
  // Of the closes that don't stand only this one, or the one whose place it takes, still has an exception.
  await unflagDerived(trx, first.entry_id === id ? second.entry_id : id)
  const flag = closedTwiceId(session)
  await unflagDerived(trx, flag)
  const raiser = { correctedTime: second.closed_at, deviceId: deviceAt(second.position) }
  await flagDerived(trx, flag, raiser, second.position, {
    kind: 'tillClosedTwice',
    staffMemberId: second.closed_by,
    by: first.closed_by,
    amount: second.counted_cash,
    count: Number((await countCloses.first(trx, { session }))!.count) - 1,
    detail: String(first.counted_cash),
  })
}
