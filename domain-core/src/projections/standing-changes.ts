/**
 * Which change stands of a thing that every PC may change: a person's PIN, a pharmacist's registration, a PC's name, the
 * packs of a stock item.
 *
 * 1. A change stands until another replaces it: a later one of the same PC, or one whose maker held it.
 * 2. Of those that nothing has replaced, which were made apart, the latest by position stands.
 *
 * So whoever changes what they see does change it, even what a PC with its clock a year ahead said. Each entry names what
 * it replaces by the hashes of those entries: nobody can name what is yet to be made, nor can two name each other. The
 * outcome follows from the changes alone, in whatever order they were heard of.
 *
 * An entry type takes part by saying what it changes, and what to write once it stands:
 *
 *   changes: {
 *     subject: ({ staffMemberId }) => ({ kind: 'registration', id: staffMemberId }),
 *     stand: async (trx, { payload: { staffMemberId, number } }, position) => {
 *       await putRegistration(trx, { staff_member_id: staffMemberId, number, set_at: position })
 *     },
 *   },
 *
 * The writer of entries adds what is replaced, and `stand` is called for the change that stands now, be it this one or an
 * older one: it overwrites whatever is there. The thing itself may not have been heard of yet, so what is changed has a
 * row of its own. Types that change the same thing name the same subject.
 */
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import { index, integer, type Row, table, text } from '../database/table.ts'
import type { Transaction } from '../database/tables.ts'
import type { Entry } from '../log/entry.ts'
import { readEntry } from '../log/reads.ts'
import { isPlainId } from '../vocabulary/checks.ts'
import type { EntryType, Subject } from './entry-type.ts'
import { listOf } from './payload-fields.ts'

/** Every change that was heard of, or named as replaced by one that was. */
export const subjectChanges = table(
  'subject_changes',
  {
    /** Its kind, ":" and its id. */
    subject: text,
    /** The entry's. */
    hash: text,
    /** 0 once something has replaced it. */
    in_force: integer,
    /** Empty, as what follows, while the entry itself is still on its way. */
    position: text,
    entry_id: text,
    device_id: text,
  },
  ['subject', 'hash'],
  { indexes: [index('subject_changes_in_force', ['subject', 'in_force', 'position'])] },
)

const keyOf = ({ kind, id }: Subject): string => `${kind}:${id}`

/** More than ever stand beside each other, which is one of each PC at most. */
const MOST_REPLACED = 100

const hashesInForce = prepared((db, p: { subject: string }) =>
  db
    .selectFrom('subject_changes')
    .select('hash')
    .where('subject', '=', p.subject)
    .where('in_force', '=', 1)
    .orderBy('position', 'desc')
    .limit(sql.lit(MOST_REPLACED)),
)

/** What a change made now replaces, as its entry carries it. */
export const replacedNow = async (trx: Transaction, subject: Subject): Promise<string[]> =>
  (await hashesInForce(trx, { subject: keyOf(subject) })).map(({ hash }) => hash)

/** The latest in force. None is where made-up hashes name each other in a circle: then the latest of all. */
const standingOf = prepared((db, p: { subject: string }) =>
  db
    .selectFrom('subject_changes')
    .select(['position', 'entry_id'])
    .where('subject', '=', p.subject)
    .orderBy('in_force', 'desc')
    .orderBy('position', 'desc')
    .limit(sql.lit(1)),
)

/** Where the change is that stands, for whoever must write again what follows from it. */
export const standingPosition = async (trx: Transaction, subject: Subject): Promise<string | null> =>
  (await standingOf.first(trx, { subject: keyOf(subject) }))?.position ?? null

const replaceEarlierOf = prepared((db, p: { subject: string; device: string }) =>
  db
    .updateTable('subject_changes')
    .set({ in_force: 0 })
    .where('subject', '=', p.subject)
    .where('in_force', '=', 1)
    .where('device_id', '=', p.device),
)

type Change = Omit<Row<typeof subjectChanges>, 'in_force'>

/** One that was named before it came stays replaced. */
const addChange = prepared((db, change: Change) =>
  db
    .insertInto('subject_changes')
    .values({ ...change, in_force: 1 })
    .onConflict(conflict => conflict.columns(['subject', 'hash']).doUpdateSet(change)),
)

const replace = prepared((db, named: Pick<Change, 'subject' | 'hash'>) =>
  db
    .insertInto('subject_changes')
    .values({ ...named, in_force: 0, position: '', entry_id: '', device_id: '' })
    .onConflict(conflict => conflict.columns(['subject', 'hash']).doUpdateSet({ in_force: 0 })),
)

/** Each PC's changes come in the order of its chain. */
export const settleChange = async (
  trx: Transaction,
  types: ReadonlyMap<string, EntryType<never>>,
  entry: Entry,
  position: string,
): Promise<void> => {
  const named = types.get(entry.type)?.changes?.subject(entry.payload as never)
  if (!named) return
  const subject = keyOf(named)
  const { id, deviceId, hash, payload } = entry
  await replaceEarlierOf(trx, { subject, device: deviceId })
  await addChange(trx, { subject, hash, position, entry_id: id, device_id: deviceId })
  for (const replaced of replacedBy(payload)) await replace(trx, { subject, hash: replaced })
  const now = (await standingOf.first(trx, { subject }))!
  const standing = now.entry_id === id ? entry : (await readEntry(trx, now.entry_id))!
  await types.get(standing.type)?.changes?.stand(trx, standing as Entry<never>, now.position)
}

const isHashes = listOf(isPlainId)

/** Nothing, where an old program made the entry, or a broken PC says what makes no sense. */
export const replacedBy = (payload: unknown): readonly string[] => {
  const { replaces } = payload as { readonly replaces?: unknown }
  return isHashes(replaces) && replaces.length <= MOST_REPLACED ? replaces : []
}
