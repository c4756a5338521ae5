import { writerClient } from '../clients/writer-client.ts'

/** Everyone who works here, and what their roles are called. */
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

/** Somebody as they stand now; null for who works here no longer. */
export const readPerson = async (staffMemberId: string): Promise<Person | null> =>
  (await writerClient.query({ type: 'staff' })).find(person => person.staffMemberId === staffMemberId) ?? null
