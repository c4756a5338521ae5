import { type Core, DomainError } from '@corvessa/domain-core'

/**
 * Refuses everybody but Owners and managers. Whoever may receive alerts is a manager. For requests that the writer answers
 * itself: the records check commands.
 */
export const requireManager = async (core: Pick<Core, 'query'>): Promise<void> => {
  const person = await core.query({ type: 'session' })
  if (!person?.owner && !person?.permissions.includes('receiveAlerts')) {
    throw new DomainError('notPermitted', 'Only an Owner or a manager makes an online copy or a backup.')
  }
}

/** Answers the id of the signed-in Owner. */
export const requireOwner = async (core: Pick<Core, 'query'>, refusal: string): Promise<string> => {
  const person = await core.query({ type: 'session' })
  if (!person?.owner) throw new DomainError('notPermitted', refusal)
  return person.staffMemberId
}
