import { useEffect, useState } from 'react'

const openNewestRead = () => {
  let last = 0
  const drop = (): void => void last++
  return {
    /** Ignores the read that is under way. */
    drop,
    take: async <Answer>(reading: Promise<Answer>, hear: (answer: Answer) => void): Promise<void> => {
      const mine = ++last
      const answer = await reading
      if (mine === last) hear(answer)
    },
  }
}

/** Of reads that overlap, only the newest one's answer is used, and none once the component is gone. */
export const useNewestRead = () => {
  const [newest] = useState(openNewestRead)
  useEffect(() => newest.drop, [newest])
  return newest
}
