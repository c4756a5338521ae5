import { useState } from 'react'
import { loadStaffAndRoles, type StaffAndRoles } from '../../kit/reads/staff-and-roles.ts'
import { usePoll } from '../../kit/reads/use-poll.ts'

const READ_EVERY_MS = 3000

const NO_NAMES: StaffAndRoles = { people: [], allRoles: [] }

/**
 * Reads the staff for the sign-in screen, and finds the one who is picked. `staff` is null until the first read has answered,
 * and empty when that failed. While nobody is picked the list is read again and again: a person who was added on another PC has
 * to find their name here. A later read that fails leaves the list as it was.
 */
export const useStaffAndRoles = (picked: string | null) => {
  const [staff, setStaff] = useState<StaffAndRoles | null>(null)
  const person = staff?.people.find(({ staffMemberId }) => staffMemberId === picked)
  usePoll(
    () => loadStaffAndRoles().catch(() => null),
    read => setStaff(before => read ?? before ?? NO_NAMES),
    person ? null : READ_EVERY_MS,
  )

  const lockOut = (staffMemberId: string, lockedUntil: number): void =>
    setStaff(
      before =>
        before && {
          ...before,
          people: before.people.map(one => (one.staffMemberId === staffMemberId ? { ...one, lockedUntil } : one)),
        },
    )
  return { staff, person, lockOut }
}
