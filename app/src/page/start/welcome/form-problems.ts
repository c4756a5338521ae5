import { hasMessage, messages, type PlainMessageKey, t } from '../../../shared/texts/index.ts'

/** By the name of the field; for a question, that of the first box that its "Yes" brings. */
export type ProblemTexts = Partial<Record<string, string>>

const TEXTS_OF_ONE_FIELD: Partial<Record<string, PlainMessageKey>> = {
  'region required': 'signup.problem.regionRequired',
  'area tooLong': 'signup.problem.areaTooLong',
}

const problemText = (field: string, problem: string): string => {
  const key = TEXTS_OF_ONE_FIELD[`${field} ${problem}`] ?? `signup.problem.${problem}`
  return hasMessage(key) ? messages[key] : t('signup.problem.other')
}

/** What the form says under its boxes. The country has none: nobody can change it there. */
export const problemTexts = (problems: Readonly<Record<string, string>>): ProblemTexts =>
  Object.fromEntries(
    Object.entries(problems).flatMap(([field, problem]) =>
      field === 'country' ? [] : [[field, problemText(field, problem)]],
    ),
  )
