import { useState } from 'react'

/**
 * Reads one at a time: of those that are asked for while one is under way, only the last is begun. The others are answered
 * by null.
 */
const openReadsInTurn = () => {
  let last: Promise<unknown> = Promise.resolve()
  let asked = 0
  return async <Answer>(read: () => Promise<Answer>): Promise<Answer | null> => {
    const mine = ++asked
    const reading = last.then(() => (mine === asked ? read() : null))
    last = reading.catch(() => {})
    return reading
  }
}

export const useReadsInTurn = () => useState(openReadsInTurn)[0]
