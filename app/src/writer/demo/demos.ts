/**
 * The made-up pharmacies that `--seed-demo` knows, and what the log says of each. They all begin with the plain one, which
 * refuses a pharmacy that is registered or has records already.
 */
import type { Core } from '@corvessa/domain-core'
import type { TimeKey } from '@corvessa/sync'
import type { DemoMode } from '../../shared/writer-messages.ts'
import { seedConflictsDemo, seedFastClockDemo } from './apart-demos.ts'
import { seedBusyDemo } from './busy-demo.ts'
import { seedCatalogueChangeDemo, seedProductMergeDemo } from './catalogue-demos.ts'
import { type DemoClock, openDemoClock, openDemoTimeKey } from './demo-clock.ts'
import { seedDemoHistory } from './demo-history.ts'
import { openDemoPeer } from './demo-peer.ts'
import { seedDemo } from './plain-demo.ts'

export interface Demo {
  /** The clock of the records during the whole run; null when they follow the PC's own clock. */
  clock: DemoClock | null
  timeKeys: readonly TimeKey[]
  seed(core: Core): Promise<void>
}

export const openDemo = (mode: Exclude<DemoMode, 'none'>): Demo => {
  const timeKey = openDemoTimeKey()
  const clock = openDemoClock(timeKey)
  const demos: Record<typeof mode, { seed: (core: Core) => Promise<boolean>; says: string; clock?: DemoClock }> = {
    plain: { seed: core => seedDemo(core), says: 'demo staff and stock' },
    busy: {
      seed: async core => {
        const isNew = await seedDemo(core)
        if (isNew) await seedBusyDemo(core)
        return isNew
      },
      says: 'demo staff and stock',
    },
    history: { seed: core => seedDemoHistory(core, clock), says: 'the demo and five weeks of selling', clock },
    conflicts: {
      seed: core => seedConflictsDemo(core, () => openDemoPeer(core.device, timeKey), clock),
      says: 'the demo and two PCs that were apart',
      clock,
    },
    'fast-clock': {
      seed: core => seedFastClockDemo(core, () => openDemoPeer(core.device, timeKey)),
      says: 'the demo and a count on a fast clock',
    },
    'catalogue-change': {
      seed: core => seedCatalogueChangeDemo(core),
      says: 'the demo and a catalogue copy that changed it',
    },
    'product-merge': {
      seed: core => seedProductMergeDemo(core),
      says: 'the demo and a catalogue copy that lists its Local Product',
    },
  }
  const { seed, says, clock: itsClock = null } = demos[mode]
  return {
    clock: itsClock,
    timeKeys: [timeKey.timeKey],
    seed: async core => {
      if (await seed(core)) console.log(`writer: added ${says}`)
    },
  }
}
