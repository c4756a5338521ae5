import { exchange, peopleDeeds, runRandomPharmacy } from '@corvessa/testing'
import { test } from 'vitest'

const MINUTE = 60_000

test.each([1, 2, 3, 4])(
  'four PCs with clocks far apart agree on settings, roles, staff and patients (seed %d)',
  async seed => {
    await runRandomPharmacy({
      seed,
      pcs: 4,
      deeds: peopleDeeds,
      start: async pcs => {
        await pcs[0]!.core.execute({ type: 'setUpFirstOwner', name: 'Ama Mensah', pin: '4071' })
        await exchange(...pcs)
        for (const [at, pc] of pcs.entries()) pc.clock.now += at * 7 * MINUTE
      },
    })
  },
)
