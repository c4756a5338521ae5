/**
 * A form gives an id to what it records. If the answer is lost and the form is sent again, the id is known already, and
 * nothing more is recorded.
 */
import type { Db } from '../database/tables.ts'
import { isPlainId } from '../vocabulary/checks.ts'
import { refuse } from '../vocabulary/refusal.ts'
import { canonicalJson } from './canonical-json.ts'
import { readEntry } from './reads.ts'

/** The id that the form has given, or a new one for a command without a form. */
export const formId = (given: unknown, ids: { next(): string }): string => {
  if (given === undefined) return ids.next()
  return isPlainId(given) ? given : refuse('invalidFormId', "A form's id is a text without blanks.")
}

export const refuseOtherwise = (): never =>
  refuse('recordedOtherwise', 'That is on record already, with something else in it.')

/**
 * What was recorded under the form's id. Refused if the form says something else now. `inItsWords` puts the payload into the
 * form's fields, where these differ.
 */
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
