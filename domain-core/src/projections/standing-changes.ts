/**
 * Which change counts, or "stands", of a thing that every PC may change: a person's PIN, a pharmacist's registration, a PC's
 * name, the packs of a stock item.
 *
 * 1. A change stands until another one replaces it: a later one of the same PC, or one of a PC that had heard of it.
 * 2. Where PCs that were apart each made one, the latest by position stands.
 *
 * So people always change what they see, even if it came from a PC with its clock a year ahead. Each entry names the ones
 * that it replaces by their hashes, which nobody can know before they are made. The outcome is the same in whatever order
 * the changes come to a PC.
 *
 * An entry type takes part by naming what it changes, and by writing it:
 *
 *   changes: {
 *     subject: ({ staffMemberId }) => ({ kind: 'registration', id: staffMemberId }),
 *     stand: async (trx, { payload: { staffMemberId, number } }, position) => {
 *       await putRegistration(trx, { staff_member_id: staffMemberId, number, set_at: position })
 *     },
 *   },
 *
 * `stand` is called for the change that stands now, which may be an older one than that which has just come, and overwrites
 * whatever is there. The thing itself may still be on its way to this PC, so the value has a table or row of its own.
 * `replaces` is added to the payload when the entry is recorded.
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

/** Every change that has come to this PC, or that a change names as replaced. */
export const subjectChanges = table(
  'subject_changes',
  {
    /** The kind and the id of the thing, with ":" between them. */
    subject: text,
    /** The hash of the entry. */
    hash: text,
    /** 0 once another change has replaced it. */
    in_force: integer,
    /** This and the next two are empty until the entry itself has come. */
    position: text,
    entry_id: text,
    device_id: text,
  },
  ['subject', 'hash'],
  { indexes: [index('subject_changes_in_force', ['subject', 'in_force', 'position'])] },
)

const keyOf = ({ kind, id }: Subject): string => `${kind}:${id}`

/** More than can be in force at once, which is one for each PC. */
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

/** The hashes of the changes that a new one replaces. Its entry carries them. */
export const replacedNow = async (trx: Transaction, subject: Subject): Promise<string[]> =>
  (await hashesInForce(trx, { subject: keyOf(subject) })).map(({ hash }) => hash)

/**
 * The latest change in force. A broken PC can make up changes that replace each other in a circle, so that none is in force:
 * then the latest of all.
 */
const standingOf = prepared((db, p: { subject: string }) =>
  db
    .selectFrom('subject_changes')
    .select(['position', 'entry_id'])
    .where('subject', '=', p.subject)
    .orderBy('in_force', 'desc')
    .orderBy('position', 'desc')
    .limit(sql.lit(1)),
)

/** The position of the change that stands. */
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

/** If another change named this one as replaced before it came, it stays replaced. */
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

/** Notes the entry's change, and writes the one that stands now. Each PC's entries must come in the order of their chain. */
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

/** Empty for entries of an old version of the program, and for what a broken PC made up. */
export const replacedBy = (payload: unknown): readonly string[] => {
  const { replaces } = payload as { readonly replaces?: unknown }
  return isHashes(replaces) && replaces.length <= MOST_REPLACED ? replaces : []
}
