import { writerClient } from '../clients/writer-client.ts'

/** Everyone who works here, and all roles. */
export const loadStaffAndRoles = async () => {
  const [people, allRoles] = await Promise.all([
    writerClient.query({ type: 'staff' }),
    writerClient.query({ type: 'roles' }),
  ])
  return { people, allRoles }
}

export type StaffAndRoles = Awaited<ReturnType<typeof loadStaffAndRoles>>
export type Person = StaffAndRoles['people'][number]
export type Role = StaffAndRoles['allRoles'][number]

/** Null for a person who no longer works here. */
export const readPerson = async (staffMemberId: string): Promise<Person | null> =>
  (await writerClient.query({ type: 'staff' })).find(person => person.staffMemberId === staffMemberId) ?? null
