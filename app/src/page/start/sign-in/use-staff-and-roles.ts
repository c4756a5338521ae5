import { useState } from 'react'
import { loadStaffAndRoles, type StaffAndRoles } from '../../kit/reads/staff-and-roles.ts'
import { usePoll } from '../../kit/reads/use-poll.ts'

const READ_EVERY_MS = 3000

const NO_NAMES: StaffAndRoles = { people: [], allRoles: [] }

/**
 * The people to choose from, and who of them is picked; null until the first read has answered, none when it failed. They
 * are read again for as long as nobody is picked: somebody who was added on another PC has to find their own name here.
 * A later read that fails leaves the list as it was.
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
