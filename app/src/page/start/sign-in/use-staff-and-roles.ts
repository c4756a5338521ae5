import { useEffect, useEffectEvent, useState } from 'react'
import { flushSync } from 'react-dom'
import { useNewestRead } from '../../kit/reads/newest-read.ts'
import { loadStaffAndRoles, type StaffAndRoles } from '../../kit/reads/staff-and-roles.ts'

const TRY_AGAIN_MS = 2000

/**
 * The people to choose from; null until the first read has answered, none when it failed. It is then tried again until
 * it succeeds, since without a name to pick nobody could ask for it. A later read that fails leaves the list as it was.
 */
export const useStaffAndRoles = (onListed: () => void) => {
  const [staff, setStaff] = useState<StaffAndRoles | null>(null)
  const newest = useNewestRead()
  const listed = useEffectEvent(onListed)

  const readAgain = async (): Promise<boolean> => {
    const reading = loadStaffAndRoles().catch(() => null)
    await newest.take(reading, answer => {
      if (answer) flushSync(() => setStaff(answer))
    })
    return (await reading) !== null
  }
  const firstRead = useEffectEvent(readAgain)

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    let shown = true
    const open = async () => {
      const read = await firstRead()
      if (!shown) return
      if (!read) {
        flushSync(() => setStaff(before => before ?? { people: [], allRoles: [] }))
        timer = setTimeout(open, TRY_AGAIN_MS)
      }
      listed()
    }
    void open()
    return () => {
      shown = false
      clearTimeout(timer)
    }
  }, [])

  const lockOut = (staffMemberId: string, lockedUntil: number): void =>
    setStaff(
      before =>
        before && {
          ...before,
          people: before.people.map(person =>
            person.staffMemberId === staffMemberId ? { ...person, lockedUntil } : person,
          ),
        },
    )
  return { staff, readAgain, lockOut }
}
