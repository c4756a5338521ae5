import type { Deed } from '../deed.ts'
import { byWhoeverIsThere, OWN_PIN } from './people.ts'

/** Pharmacists go on duty, say so again, hand over, go off, and vouch for a sale; mostly with the right PIN. */
const deeds: Deed[] = [
  goOnDuty,
  goOnDuty,
  async ({ core }, chance) => core.execute({ type: 'confirmOnDuty', pin: chance.pick([OWN_PIN, OWN_PIN, '9999']) }),
  async ({ core }) => core.execute({ type: 'goOffDuty' }),
  async ({ core }, chance) => {
    const pharmacists = await core.query({ type: 'pharmacists' })
    if (pharmacists.length === 0) return
    const { staffMemberId: pharmacistId } = chance.pick(pharmacists)
    await core.execute({ type: 'authoriseDispensing', pharmacistId, pin: chance.pick([OWN_PIN, OWN_PIN, '9999']) })
  },
]

export const medicineDeeds: Deed[] = deeds.map(byWhoeverIsThere)

async function goOnDuty({ core }: Parameters<Deed>[0], chance: Parameters<Deed>[1]) {
  if (!(await core.query({ type: 'tillSession' }))) await core.execute({ type: 'openTillSession', openingFloat: 0 })
  const pharmacists = await core.query({ type: 'pharmacists' })
  if (pharmacists.length === 0) return
  const { staffMemberId } = chance.pick(pharmacists)
  await core.execute({ type: 'goOnDuty', staffMemberId, pin: chance.pick([OWN_PIN, OWN_PIN, '9999']) })
}
