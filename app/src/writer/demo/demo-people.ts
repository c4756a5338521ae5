import type { Core, ProtectedAction } from '@corvessa/domain-core'

/** The README tells their PINs to whoever tries the program. All but the Owner's are one-time PINs. */
export const DEMO_STAFF = {
  owner: { name: 'Ama Mensah', pin: '4071', registration: 'PC 2417' },
  manager: { name: 'Kofi Boateng', roleIds: ['manager'], pin: '5192' },
  counterStaff: { name: 'Esi Owusu', roleIds: ['counterStaff'], pin: '6283' },
}

/** Has the Owner approve an action with their PIN. Answers the approval's id, or null when it was refused. */
export const approvalFor = async (
  core: Core,
  ownerId: string,
  action: ProtectedAction,
  reason: string,
  note: string | null = null,
): Promise<string | null> => {
  const approver = { approverId: ownerId, pin: DEMO_STAFF.owner.pin }
  const answer = await core.execute({ type: 'approveProtectedAction', action, ...approver, reason, note })
  return answer.outcome === 'approved' ? answer.approvalId : null
}

/** Signs the Owner in, and answers their id. */
export const signInOwner = async (core: Core): Promise<string> => {
  const owner = (await core.query({ type: 'staff' })).find(({ name }) => name === DEMO_STAFF.owner.name)
  if (!owner) throw new Error('The demo has no Owner.')
  const { staffMemberId } = owner
  await core.execute({ type: 'signIn', staffMemberId, pin: DEMO_STAFF.owner.pin })
  return staffMemberId
}
