import type { ProtectedAction } from '@corvessa/domain-core'
import { exchange, openPc, type PharmacyPc } from './pharmacy-pc.ts'

/**
 * PCs of a pharmacy that is set up: its people are added, have chosen their PINs, and the owner is signed in at each PC.
 *
 *   const [pc] = await openStaffedPcs('a')
 *   await pc.signIn('seller')
 */
export interface StaffedPc extends PharmacyPc {
  people: Record<Who, Person>
  signIn(who: Who): Promise<void>
  /** Has the owner approve an action for the person who is signed in. Answers the approval's id. */
  approve(action: ProtectedAction, said?: { reason: string; note?: string | null }): Promise<string>
}

export interface Person {
  staffMemberId: string
  pin: string
}

/** The people of the pharmacy. Each has only what their starter role allows; the storekeeper's role was made by the owner. */
export type Who = 'owner' | 'manager' | 'seller' | 'storekeeper'

const ONE_TIME_PIN = '8305'

export const openStaffedPcs = async <const Names extends readonly string[]>(...names: Names) =>
  staffPcs(...((await Promise.all(names.map(name => openPc(name)))) as { [K in keyof Names]: PharmacyPc }))

/** Sets the pharmacy up on the first of the PCs, and the others hear of it. */
export const staffPcs = async <const Pcs extends readonly PharmacyPc[]>(
  ...pcs: Pcs
): Promise<{ [K in keyof Pcs]: StaffedPc }> => {
  const people = await setUp(pcs[0]!)
  await exchange(...pcs)
  const staffed = pcs.map(pc => {
    const signIn = async (who: Who) => {
      const { outcome } = await pc.core.execute({ type: 'signIn', ...people[who] })
      if (outcome !== 'signedIn') throw new Error(`The ${who} could not sign in: ${outcome}.`)
    }
    const approve: StaffedPc['approve'] = async (action, said = { reason: 'other', note: 'As agreed' }) => {
      const { staffMemberId: approverId, pin } = people.owner
      const answer = await pc.core.execute({ type: 'approveProtectedAction', action, approverId, pin, ...said })
      if (answer.outcome !== 'approved') throw new Error(`The owner could not approve it: ${answer.outcome}.`)
      return answer.approvalId
    }
    return { ...pc, people, signIn, approve }
  })
  for (const pc of staffed) await pc.signIn('owner')
  return staffed as { [K in keyof Pcs]: StaffedPc }
}

const setUp = async ({ core }: PharmacyPc): Promise<Record<Who, Person>> => {
  const owner = { name: 'Ama Mensah', pin: '4071' }
  const { staffMemberId } = await core.execute({ type: 'setUpFirstOwner', ...owner })
  const storekeeping = await core.execute({
    type: 'defineRole',
    name: 'Storekeeper',
    permissions: ['receiveStock', 'editStockItems'],
  })
  const added: Omit<Record<Who, { name: string; roleId: string; pin: string }>, 'owner'> = {
    manager: { name: 'Kofi Boateng', roleId: 'manager', pin: '5192' },
    seller: { name: 'Esi Owusu', roleId: 'counterStaff', pin: '6283' },
    storekeeper: { name: 'Yaw Asante', roleId: storekeeping.roleId, pin: '7394' },
  }
  const people: [string, Person][] = [['owner', { staffMemberId, pin: owner.pin }]]
  for (const [who, { name, roleId, pin }] of Object.entries(added)) {
    const person = await core.execute({ type: 'addStaffMember', name, roleIds: [roleId], oneTimePin: ONE_TIME_PIN })
    people.push([who, { ...person, pin }])
  }
  for (const [who, { staffMemberId: id, pin }] of people) {
    if (who === 'owner') continue
    await core.execute({ type: 'signIn', staffMemberId: id, pin: ONE_TIME_PIN })
    await core.execute({ type: 'changePin', newPin: pin })
  }
  return Object.fromEntries(people) as Record<Who, Person>
}
