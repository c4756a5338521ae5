/**
 * Opening a till with its float, and counting and closing it. A PC has one open till at most, and money only goes into
 * its own; a retired PC may have left one open, which another PC then counts.
 *
 * No PC closes another's till, unless that PC was retired before. If a till was closed twice, till-closes.ts says which close
 * counts. How much a till should hold is told only after its close, so that the cash is counted blind.
 */
import type { CountryPack } from '@corvessa/country-pack-ghana'
import { sql } from 'kysely'
import { prepared } from '../../database/prepared.ts'
import type { Row } from '../../database/table.ts'
import type { Db, Transaction } from '../../database/tables.ts'
import type { Add } from '../../log/write-entries.ts'
import { holdsRetirement } from '../../oversight/retirements.ts'
import type { Actor, RequireActor, WriteAs } from '../../people/actor.ts'
import { entryType } from '../../projections/entry-type.ts'
import { fields, isText, isWhole, listOf, maybe, orNone } from '../../projections/payload-fields.ts'
import { isSum } from '../../vocabulary/ceilings.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { readMomoPaymentsMissingReference } from '../payments/momo-close-payments.ts'
import type { Closed } from './till-closes.ts'
import { type CashCount, checkCount } from './till-count.ts'
import { countTillSales, readTillTakings, type TillTakings } from './till-takings.ts'
import { handoverDue, readOpenTillSession, type tillCloses, type tillSessions } from './tills.ts'

/**
 * How many payments one entry lists. With thousands more it would be too large to record, and the till could never be closed.
 */
const PAYMENTS_LISTED_MAX = 5000

const amountOf = (payments: readonly { amount: number }[]): number =>
  payments.reduce((sum, { amount }) => sum + amount, 0)

export interface TillSessionOpened {
  tillSessionId: string
  staffMemberId: string
  openingFloat: number
}

/** Early entries lack some of the takings. */
export interface TillSessionClosed extends Pick<TillTakings, 'cashSales'>, Partial<Omit<TillTakings, 'cashSales'>> {
  tillSessionId: string
  openingFloat: number
  expectedCash: number
  countedCash: number
  /** Counted less expected. */
  variance: number
  /** The person whose till it was. */
  openedBy: string
  /** The person who counted it: at a handover, the next cashier. */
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
          const takings = await readTillTakings(trx, { tillSessionId, deviceId: pc })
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
          for (let from = 0; from < payments.length; from += PAYMENTS_LISTED_MAX) {
            const listed = payments.slice(from, from + PAYMENTS_LISTED_MAX)
            await add('momoReferencesMissing', {
              tillSessionId,
              openedBy,
              by: staffMemberId,
              payments: listed,
              amount: amountOf(listed),
            })
          }
          const momoReferencesMissing = { count: payments.length, amount: amountOf(payments) }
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
        const deviceId = await pcOfTill(db, retired)
        const till = await readOpenTillSession(db, deviceId)
        if (!till) return null
        const { tillSessionId, openedAt, openedBy, openingFloat } = till
        const viewer = await signedIn(db)
        return {
          tillSessionId,
          openedAt,
          openedBy,
          openedByName: await readName(db, openedBy),
          openingFloat,
          saleCount: await countTillSales(db, { tillSessionId, deviceId }),
          handoverDue: viewer !== null && (await handoverDue(db, scope.pharmacyId, till, viewer)),
        }
      },

      /** For the till that is open on this PC. */
      momoPaymentsMissingReference: async () => {
        await requireActor(db, 'sell')
        const till = await readOpenTillSession(db, device.id)
        return till ? readMomoPaymentsMissingReference(db, till.tillSessionId) : []
      },

      /** The last close of a till on this PC. */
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

/**
 * The PC's till that was closed last. Tills are ordered by their opening's position, since the clock may have been off at a
 * close.
 */
const lastCloseOf = prepared((db, p: { deviceId: string }) =>
  db
    .selectFrom('till_sessions')
    .select(['closed_at', 'closed_by', 'counted_cash'])
    .where('device_id', '=', p.deviceId)
    .where('closed_at', 'is not', null)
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
    apply: async (trx, { id, deviceId, correctedTime, payload }, position) => {
      const { tillSessionId, staffMemberId, expectedCash, countedCash, variance } = payload
      await addClose(trx, {
        entry_id: id,
        till_session_id: tillSessionId,
        device_id: deviceId,
        position,
        closed_by: staffMemberId,
        closed_at: correctedTime,
        expected_cash: expectedCash,
        counted_cash: countedCash,
        variance,
      })
    },
  }),
}

/** Only a broken PC opens a till twice: then the earliest opening counts. */
const openSession = prepared((db, row: Omit<Row<typeof tillSessions>, keyof Closed>) =>
  db
    .insertInto('till_sessions')
    .values(row)
    .onConflict(conflict =>
      conflict
        .columns(['id', 'device_id'])
        .doUpdateSet(({ ref }) => ({
          opened_by: ref('excluded.opened_by'),
          opened_at: ref('excluded.opened_at'),
          opening_float: ref('excluded.opening_float'),
          opened_position: ref('excluded.opened_position'),
        }))
        .where('till_sessions.opened_position', '>', ({ ref }) => ref('excluded.opened_position')),
    ),
)

const addClose = prepared((db, row: Row<typeof tillCloses>) =>
  db
    .insertInto('till_closes')
    .values(row)
    .onConflict(conflict => conflict.doNothing()),
)
