/**
 * A pharmacist authorises one sale with their PIN, at the counter where it is made. The authorisation is held for the person
 * who is signed in there, and serves a single sale.
 */
import type { Transaction } from '../database/tables.ts'
import type { WriteAs } from '../people/actor.ts'
import { openAllowances } from '../people/allowances.ts'
import { type PinChecks, startAfresh } from '../people/sign-in.ts'
import { entryType } from '../projections/entry-type.ts'
import { fields, isText } from '../projections/payload-fields.ts'
import { refuse } from '../vocabulary/refusal.ts'
import type { Scope } from '../vocabulary/scope.ts'
import type { PharmacistStamp } from './dispensing.ts'
import { findPharmacist } from './registrations.ts'

export interface DispensingAuthorised {
  authorisationId: string
  pharmacistId: string
  registrationNumber: string
  by: string
}

/**
 * Answers the pharmacist who gave the authorisation, with the registration number that they have now. The authorisation then
 * serves no other sale. Refuses when there is none.
 */
export type TakeAuthorisation = (trx: Transaction, authorisationId: string) => Promise<PharmacistStamp>

export interface AuthorisationsDeps extends PinChecks {
  scope: Scope
  ids: { next(): string }
  today: () => string
  writeAs: WriteAs
  sessionNumber: () => number
}

export const openAuthorisations = (deps: AuthorisationsDeps) => {
  const { scope, ids, today, writeAs, checkPinFirst, checkPin, sessionNumber } = deps
  const held = openAllowances<{ pharmacistId: string }>(sessionNumber)

  return {
    commands: {
      authoriseDispensing: async ({ pharmacistId, pin }: { pharmacistId: string; pin: string }) => {
        const authorisationId = ids.next()
        const attempt = await checkPinFirst(pharmacistId, pin)
        const answer = await writeAs('sell', async (trx, add, actor) => {
          const session = sessionNumber()
          const { staff, stamp } = await findPharmacist(trx, scope, today(), pharmacistId)
          const refusal = await checkPin(trx, add, staff, attempt)
          if (refusal) return refusal
          const { registrationNumber } = stamp
          const by = actor.staff.staffMemberId
          await add('dispensingAuthorised', { authorisationId, pharmacistId, registrationNumber, by })
          return { outcome: 'authorised' as const, session }
        })
        if (answer.outcome !== 'authorised') return answer
        held.hold(authorisationId, answer.session, { pharmacistId })
        return { outcome: answer.outcome, authorisationId }
      },
    },

    /** Wraps the whole of a sale, outside its transaction. A sale that fails leaves the authorisation for the next try. */
    spending: <R>(sale: (takeAuthorisation: TakeAuthorisation) => Promise<R>): Promise<R> =>
      held.spending(take =>
        sale(async (trx, authorisationId) => {
          const taken = take(authorisationId, () => true)
          if (!taken) return refuse('pharmacistPinNeeded', 'A pharmacist must enter their PIN for this Sale.')
          return (await findPharmacist(trx, scope, today(), taken.pharmacistId)).stamp
        }),
      ),
  }
}

export const authorisationEntries = {
  dispensingAuthorised: entryType<DispensingAuthorised>({
    version: 1,
    carries: fields<DispensingAuthorised>({
      authorisationId: isText,
      pharmacistId: isText,
      registrationNumber: isText,
      by: isText,
    }),
    needs: 'sell',
    activity: ({ by, pharmacistId, registrationNumber }) => ({
      activityType: 'dispensing',
      staffMemberId: by,
      about: pharmacistId,
      subject: registrationNumber,
    }),
    apply: (trx, entry, position) => startAfresh(trx, entry, position, entry.payload.pharmacistId),
  }),
}
