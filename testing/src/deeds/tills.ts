import type { Chance } from '../chance.ts'
import type { Deed } from '../deed.ts'
import { byWhoeverIsThere } from './people.ts'

/** Tills are opened, handed over and counted, those of retired PCs too. */
const deeds: Deed[] = [
  openTill,
  openTill,
  async ({ core }, chance) => core.execute({ type: 'closeTillSession', ...someCount(chance) }),
  async ({ core }, chance) => {
    const retired = await core.retiredDevices()
    if (retired.length === 0) return
    const { deviceId: retiredDeviceId } = chance.pick(retired)
    await core.execute({ type: 'closeTillSession', countedCash: 100 * chance.below(50), retiredDeviceId })
  },
]

export const tillDeeds: Deed[] = deeds.map(byWhoeverIsThere)

async function openTill({ core }: Parameters<Deed>[0], chance: Chance) {
  await core.execute({ type: 'openTillSession', openingFloat: 100 * chance.below(50) })
}

const someCount = (chance: Chance) => {
  const [note, count, coins] = [chance.pick([100, 2000]), chance.below(9), chance.below(90)]
  const countedCash = note * count + coins
  return chance.below(2) ? { countedCash } : { countedCash, count: { notes: [{ note, count }], coins } }
}
