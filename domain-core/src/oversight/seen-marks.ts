/**
 * Marks an exception as seen, by a staff member at a PC or by an owner outside the desktop program, whose mark the cloud signs.
 * A mark belongs to the exception's id, not to its row: it may come before the row, and stays when the row goes and comes
 * again. It is never taken back, and of several the earliest by position stands.
 */
import { prepared } from '../database/prepared.ts'
import { earliestStands } from '../database/standing.ts'
import { bigint, orNull, table, text } from '../database/table.ts'
import type { Transaction } from '../database/tables.ts'
import type { WriteEntries } from '../log/write-entries.ts'
import type { WriteAs } from '../people/actor.ts'
import { entryType } from '../projections/entry-type.ts'
import { fields, isText } from '../projections/payload-fields.ts'
import { isWholeNumber, type Unchecked, unchecked } from '../vocabulary/checks.ts'
import { refuse } from '../vocabulary/refusal.ts'
import { noteSeen } from './exceptions.ts'

export const exceptionsSeen = table(
  'exceptions_seen',
  {
    entry_id: text,
    seen_by: text,
    seen_at: bigint,
    position: text,
    /** When an owner marked it outside the desktop program. */
    owner_app_marked_at: orNull(bigint),
  },
  ['entry_id'],
)

export interface ExceptionSeen {
  /** The exception's id: an entry's, or a derived flag's own. */
  entryId: string
  by: string
  ownerApp?: { markedAt: number }
}

/** What the core needs of an owner's signed mark. The rest was checked before it came here. */
export interface OwnerMark {
  exceptionId: string
  staffMemberId: string
  markedAt: number
}

export type OwnerMarkOutcome = 'invalid' | 'unknownException' | 'alreadySeen' | 'notAnOwner' | 'recorded'

const MARK_ID_MAX = 200

const isMarkId = (value: unknown): boolean =>
  typeof value === 'string' && value.length >= 1 && value.length <= MARK_ID_MAX

const isOwnerMark = (value: unknown): value is OwnerMark => {
  const { exceptionId, staffMemberId, markedAt }: Unchecked<OwnerMark> = value ?? {}
  return isMarkId(exceptionId) && isMarkId(staffMemberId) && isWholeNumber(markedAt, 1)
}

const heldException = prepared((db, p: { id: string }) =>
  db
    .selectFrom('exceptions')
    .leftJoin('exceptions_seen', 'exceptions_seen.entry_id', 'exceptions.entry_id')
    .select('exceptions_seen.seen_by')
    .where('exceptions.entry_id', '=', p.id),
)

export interface SeenMarksDeps {
  writeEntries: WriteEntries
  writeAs: WriteAs
  isOwner: (trx: Transaction, staffMemberId: string) => Promise<boolean>
}

export const openSeenMarks = ({ writeEntries, writeAs, isOwner }: SeenMarksDeps) => ({
  commands: {
    markExceptionSeen: async (command: { entryId: string }) => {
      await writeAs('exportData', async (trx, add, { staff }) => {
        const given: unknown = unchecked(command).entryId
        const entryId = typeof given === 'string' ? given : ''
        const exception = await heldException.first(trx, { id: entryId })
        if (!exception) return refuse('unknownException', `Entry ${entryId} isn't an Exception.`)
        if (exception.seen_by === null) await add('exceptionSeen', { entryId, by: staff.staffMemberId })
      })
      return {}
    },
  },

  recordOwnerMarks: async (marks: unknown): Promise<OwnerMarkOutcome[]> => {
    const outcomes: OwnerMarkOutcome[] = []
    for (const mark of Array.isArray(marks) ? marks : []) {
      outcomes.push(isOwnerMark(mark) ? await recordOwnerMark(mark) : 'invalid')
    }
    return outcomes

    function recordOwnerMark({ exceptionId, staffMemberId, markedAt }: OwnerMark): Promise<OwnerMarkOutcome> {
      return writeEntries(async (trx, add) => {
        const exception = await heldException.first(trx, { id: exceptionId })
        if (!exception) return 'unknownException'
        if (exception.seen_by !== null) return 'alreadySeen'
        if (!(await isOwner(trx, staffMemberId))) return 'notAnOwner'
        await add('exceptionSeen', { entryId: exceptionId, by: staffMemberId, ownerApp: { markedAt } })
        return 'recorded'
      })
    }
  },
})

const markedAtOf = (ownerApp: ExceptionSeen['ownerApp']): number | null =>
  isWholeNumber(ownerApp?.markedAt, 1) ? ownerApp.markedAt : null

const markSeen = earliestStands(exceptionsSeen, 'position')

export const seenMarkEntries = {
  exceptionSeen: entryType<ExceptionSeen>({
    version: 2,
    carries: fields<Pick<ExceptionSeen, 'entryId' | 'by'>>({ entryId: isText, by: isText }),
    needs: ({ ownerApp }) => (ownerApp ? 'owner' : 'exportData'),
    activity: ({ by, ownerApp }) => ({
      activityType: 'exceptionSeen',
      staffMemberId: by,
      ownerAppMarkedAt: markedAtOf(ownerApp),
    }),
    apply: async (trx, { correctedTime, payload: { entryId, by, ownerApp } }, position) => {
      await markSeen(trx, {
        entry_id: entryId,
        seen_by: by,
        seen_at: correctedTime,
        position,
        owner_app_marked_at: markedAtOf(ownerApp),
      })
      await noteSeen(trx, { id: entryId })
    },
  }),
}
