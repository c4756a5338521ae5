/**
 * A form gives what it records its own id. Sent again, since nobody heard the answer, it is known by that id and records
 * nothing more.
 */
import type { Db } from '../database/tables.ts'
import { isPlainId } from '../vocabulary/checks.ts'
import { refuse } from '../vocabulary/refusal.ts'
import { canonicalJson } from './canonical-json.ts'
import { readEntry } from './reads.ts'

/** Of the form that a command came from, or a new one where it names none. */
export const formId = (given: unknown, ids: { next(): string }): string => {
  if (given === undefined) return ids.next()
  return isPlainId(given) ? given : refuse('invalidFormId', "A form's id is a text without blanks.")
}

export const refuseOtherwise = (): never =>
  refuse('recordedOtherwise', 'That is on record already, with something else in it.')

/** What was recorded for the form. Refused where that, in the form's words, differs from what the form says now. */
export const readSentBefore = async <Recorded extends object>(
  db: Db,
  entryId: string,
  says: object,
  inItsWords: (recorded: Recorded) => object = recorded => recorded,
): Promise<Recorded> => {
  const recorded = (await readEntry(db, entryId))?.payload as Recorded
  const said = new Map(Object.entries(inItsWords(recorded)))
  const isSame = Object.entries(says).every(([field, value]) => canonicalJson(said.get(field)) === canonicalJson(value))
  return isSame ? recorded : refuseOtherwise()
}
