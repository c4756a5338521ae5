import { useState } from 'react'

/**
 * Runs one read at a time, for searches that change as somebody types. The next read begins once the one before is answered;
 * of those that wait, only the newest ever runs, and the others never answer.
 */
const openReadsInTurn = () => {
  let last = Promise.resolve()
  let asked = 0
  return async <Answer>(read: () => Promise<Answer>): Promise<Answer> => {
    const mine = ++asked
    const before = last
    const turn = Promise.withResolvers<void>()
    last = turn.promise
    await before
    const reading = mine === asked ? read() : null
    void Promise.allSettled([reading]).then(() => turn.resolve())
    return reading ?? new Promise<never>(() => {})
  }
}

export const useReadsInTurn = () => useState(openReadsInTurn)[0]
