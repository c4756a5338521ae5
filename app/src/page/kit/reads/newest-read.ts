import { useEffect, useState } from 'react'

const openNewestRead = () => {
  let last = 0
  const drop = (): void => void last++
  return {
    /** Whatever is under way is no longer wanted. */
    drop,
    take: async <Answer>(reading: Promise<Answer>, hear: (answer: Answer) => void): Promise<void> => {
      const mine = ++last
      const answer = await reading
      if (mine === last) hear(answer)
    },
  }
}

/** Of reads that overlap only the newest is heard, and none once the part that asked has gone. */
export const useNewestRead = () => {
  const [newest] = useState(openNewestRead)
  useEffect(() => newest.drop, [newest])
  return newest
}
