import { hasMessage, messages, type PlainMessageKey, t } from '../../../shared/texts/index.ts'

/** The texts by the names of their fields. A question's text is under the first field that appears after "Yes". */
export type ProblemTexts = Partial<Record<string, string>>

const TEXTS_OF_ONE_FIELD: Partial<Record<string, PlainMessageKey>> = {
  'region required': 'signup.problem.regionRequired',
  'area tooLong': 'signup.problem.areaTooLong',
}

const problemText = (field: string, problem: string): string => {
  const key = TEXTS_OF_ONE_FIELD[`${field} ${problem}`] ?? `signup.problem.${problem}`
  return hasMessage(key) ? messages[key] : t('signup.problem.other')
}

/**
 * The texts that the form shows under its boxes. A problem with the country has none, since nobody can change the country
 * there.
 */
export const problemTexts = (problems: Readonly<Record<string, string>>): ProblemTexts =>
  Object.fromEntries(
    Object.entries(problems).flatMap(([field, problem]) =>
      field === 'country' ? [] : [[field, problemText(field, problem)]],
    ),
  )
