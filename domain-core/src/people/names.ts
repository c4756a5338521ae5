import { textWords } from '../vocabulary/lists.ts'
import { refuse } from '../vocabulary/refusal.ts'

/** The name of a patient, of staff or a role as it was typed: without blanks around it, and with one between its words. */
export const cleanName = (value: unknown, code: RefusalCode, what: string, maxLength: number): string => {
  const name = typeof value === 'string' ? value.trim().replace(/\s+/g, ' ') : ''
  if (name === '') refuse(code, `${what} needs a name.`)
  if (name.length > maxLength) refuse(code, `${what}'s name is at most ${maxLength} characters.`)
  return name
}

/** By English rules: a database folds the letters from A to Z alone. */
export const foldedName = (name: string): string => name.toLocaleLowerCase('en')

export const isSameName = (a: string, b: string): boolean => foldedName(a) === foldedName(b)

/** What a row keeps of a name: as it is shown, as it is put in order, and the words it is found by. */
export const nameColumns = (name: string) => ({
  name,
  sort_name: foldedName(name),
  search: ` ${textWords(name).join(' ')}`,
})

/** The name is cut into words as what is typed is, so that Osei-Bonsu is found by both its parts. */
export const hasWordFrom = (name: string, start: string): boolean =>
  textWords(name).some(word => word.startsWith(start))

/** The ids of people with a word in their name that begins so. */
export const idsWithWordFrom = (names: ReadonlyMap<string, string>, start: string): string[] =>
  [...names].flatMap(([id, name]) => (hasWordFrom(name, start) ? [id] : []))

const english = new Intl.Collator('en')

/** As people expect a short list of names: by English rules, and those that are alike by their ids. */
export const byName =
  <T>(nameOf: (item: T) => string, idOf: (item: T) => string) =>
  (a: T, b: T): number =>
    english.compare(nameOf(a), nameOf(b)) || (idOf(a) < idOf(b) ? -1 : 1)
