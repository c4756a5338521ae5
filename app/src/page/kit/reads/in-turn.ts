import { useState } from 'react'

/**
 * Reads one at a time: what is asked for as somebody types is begun once the question before is answered, with the text as
 * it stands by then. What was overtaken meanwhile is never asked, and never answered.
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
