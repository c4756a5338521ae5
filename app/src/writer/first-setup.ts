/**
 * The first Owner of a registered PC comes from the sign-up. Where the cloud kept no PIN of theirs, they choose one on
 * this PC, after they have proved with their password that they are the Owner. On a PC that was set up without the cloud
 * the first Owner is whoever sets it up.
 */
import { localPhone } from '@corvessa/cloud/signup-form'
import { type Core, DomainError } from '@corvessa/domain-core'
import type { FirstSetup, Registration } from '../shared/device-secrets.ts'
import type { FirstSetupState } from '../shared/writer-messages.ts'
import { isScryptHash } from './pin-hashing.ts'

export interface FirstSetupDeps {
  core: Core
  registered: Registration | undefined
  ownerVerified: boolean
  /** Called when the Owner has chosen their PIN on this PC. */
  onDone(): void
}

export const openFirstSetup = async ({ core, registered, ownerVerified, onDone }: FirstSetupDeps) => {
  const signup = registered?.setup ?? null
  let state: FirstSetupState = signup ? await applyFirstSetup(core, signup, ownerVerified) : 'none'
  let verified = ownerVerified

  return {
    state: () => state,
    ownerVerified: () => {
      verified = true
    },
    /** The command as the page sends it. */
    setUpFirstOwner: async (command: { type: 'setUpFirstOwner'; name: string; pin: string }) => {
      // A page that could bring its own hash could bring one that no rule on PINs has seen.
      if ('pinHash' in command) throw new DomainError('invalidPin', 'A PIN is 4 to 6 digits.')
      if (!registered) return core.execute(command)
      if (!signup || state !== 'ownerPin') {
        throw new DomainError('alreadySetUp', "This PC's Owner comes from signup, or from the Pharmacy's other PCs.")
      }
      if (!verified) {
        throw new DomainError('notPermitted', 'The Owner signs in with their password before choosing a PIN here.')
      }
      const { staffMemberId, name } = signup.owner
      const { pin } = command
      const answer = await core.execute({ type: 'setUpFirstOwner', staffMemberId, name, pin, ...signupDetails(signup) })
      state = 'done'
      onDone()
      return answer
    },
  }
}

const applyFirstSetup = async (core: Core, signup: FirstSetup, ownerVerified: boolean): Promise<FirstSetupState> => {
  const { staffMemberId, name, pinHash } = signup.owner
  if (pinHash !== null && !isScryptHash(pinHash)) {
    throw new Error("The Owner's PIN hash from signup isn't one this counter reads.")
  }
  // The Owner was set up at an earlier start, or came from the pharmacy's other PCs.
  if ((await core.query({ type: 'staff' })).length > 0) return 'done'
  // The records of the pharmacy's other PCs are still coming in, and the Owner with them.
  if (await core.holdsKeptEntries()) return 'none'
  if (pinHash === null) return 'ownerPin'
  try {
    await core.execute({ type: 'setUpFirstOwner', staffMemberId, name, pinHash, ...signupDetails(signup) })
    // The command signs the Owner in, and somebody else may stand at this PC.
    if (!ownerVerified) await core.execute({ type: 'signOut' })
    return 'done'
  } catch (error) {
    if (!(error instanceof DomainError && error.code === 'olderCopy')) throw error
    return 'none' // the records with the Owner are still to come back: the next start tries again
  }
}

const signupDetails = ({ owner, pharmacy, taxRegistration }: FirstSetup) => ({
  pharmacy: {
    name: pharmacy.name,
    address: pharmacy.area?.trim() ? `${pharmacy.town}, ${pharmacy.area}` : pharmacy.town,
    phone: localPhone(pharmacy.phone),
  },
  pharmacistRegistration: owner.pharmacistRegistration,
  ...(taxRegistration ? { taxRegistration } : {}),
})
