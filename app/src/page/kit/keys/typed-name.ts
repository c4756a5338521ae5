/** A name in a list is found by typing how it begins, letter by letter. */

/** Letters further apart than this begin a new name. */
const ONE_NAME_MS = 900

export interface TypedName {
  text: string
  at: number
}

export const NO_NAME_TYPED: TypedName = { text: '', at: Number.NEGATIVE_INFINITY }

export const nameWith = ({ text, at }: TypedName, letter: string, now: number): TypedName => ({
  text: now - at < ONE_NAME_MS ? text + letter : letter,
  at: now,
})
