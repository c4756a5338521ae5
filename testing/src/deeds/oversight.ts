import type { Chance } from '../chance.ts'
import { type Deed, someOf } from '../deed.ts'
import type { PharmacyPc } from '../pharmacy-pc.ts'
import { byWhoeverIsThere, someone } from './people.ts'

/** What the PCs find out about each other and themselves, and what people look at and do about it. */
export const oversightDeeds: Deed[] = [
  byWhoeverIsThere(async (pc, chance) =>
    pc.core.execute({ type: 'namePc', deviceId: await somePc(pc, chance), name: someName(chance) }),
  ),
  byWhoeverIsThere(async (pc, chance) =>
    pc.core.execute({ type: 'markExceptionSeen', entryId: await someException(pc, chance) }),
  ),
  byWhoeverIsThere(async (pc, chance) => {
    const marks = [
      { exceptionId: await someException(pc, chance), staffMemberId: await someone(pc, chance), markedAt: 1 },
    ]
    await pc.core.recordOwnerMarks(marks)
  }),
  byWhoeverIsThere(async (pc, chance) => {
    const by = await someone(pc, chance)
    await pc.core.recordRecovery({ source: 'disk', deviceId: null, read: 5, added: chance.below(5), by })
  }),
  async ({ core }, chance) => core.recordGivenName(someName(chance)),
  async ({ core }, chance) =>
    core.noteClockChange({ change: chance.pick(['setBack', 'drift']), source: 'own', by: chance.below(900_000) }),
  async ({ core }, chance) =>
    core.noteUnsentOverdue({ oldestSequence: 1, oldestAt: 1, entries: chance.below(9), sales: 0 }),
  async (pc, chance) => pc.core.noteChainSplit({ deviceId: await somePc(pc, chance), how: 'conflict' }),
]

const someName = (chance: Chance) => chance.pick(['Front', 'Back', 'Dispensary'])

const somePc = async ({ core }: PharmacyPc, chance: Chance): Promise<string> =>
  chance.pick([{ deviceId: core.device.id }, ...(await core.log.heads())]).deviceId

const someException = async ({ db }: PharmacyPc, chance: Chance): Promise<string> => {
  const flagged = await db.selectFrom('exceptions').select('entry_id').orderBy('entry_id').execute()
  return someOf(chance, flagged, { entry_id: 'none' }).entry_id
}
