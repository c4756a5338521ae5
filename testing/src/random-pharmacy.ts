import { projectionTables } from '@corvessa/domain-core/testing'
import { type Chance, chanceOf } from './chance.ts'
import type { Deed } from './deed.ts'
import { bring, openPc, type PharmacyPc } from './pharmacy-pc.ts'

/**
 * Several PCs of one pharmacy do random things while apart, meet now and then, and hear of each other in any order, in
 * parts, and some of it twice. In the end every PC must hold the same rows in every projection table, and the same rows
 * again when it works them out anew from the log.
 */
export interface RandomPharmacy {
  seed: number
  deeds: readonly Deed[]
  pcs?: number
  /** How many times something happens: a deed, a meeting, a clock that moves. */
  steps?: number
  /** What stands before the PCs part. */
  start?: (pcs: readonly PharmacyPc[]) => Promise<void>
}

export const runRandomPharmacy = async ({ seed, deeds, pcs = 3, steps = 120, start }: RandomPharmacy) => {
  const chance = chanceOf(seed)
  const all = await Promise.all(Array.from({ length: pcs }, (_, at) => openPc('abcdefgh'[at])))
  try {
    await start?.(all)
    for (let step = 0; step < steps; step++) {
      const pc = chance.pick(all)
      // Mostly forward; sometimes put back or far off, as clocks at counters are.
      pc.clock.now += chance.below(50) === 0 ? chance.below(2_400_000) - 1_200_000 : chance.below(60_000)
      if (chance.below(8) === 0) await hearPart(chance.pick(all), pc, chance)
      else await chance.pick(deeds)(pc, chance).catch(passRefusal)
    }
    await meet(all, chance)
    const [first, ...others] = await Promise.all(all.map(pc => projectedRows(pc)))
    const problem = first!.get('exceptions')?.find(row => row.includes('"mergeProblem"'))
    if (problem) throw new Error(`Seed ${seed}: a rule for changes made apart has failed: ${problem}`)
    for (const [at, rows] of others.entries()) compareRows(`Seed ${seed}: PC ${at + 1} and PC 0`, rows, first!)
    for (const [at, pc] of all.entries()) {
      await pc.core.rebuildProjections()
      compareRows(`Seed ${seed}: PC ${at} before and after a rebuild`, await projectedRows(pc), first!)
    }
  } finally {
    await Promise.all(all.map(pc => pc.close()))
  }
}

const passRefusal = (error: unknown) => {
  if (!(error instanceof Error && error.name === 'DomainError')) throw error
}

/** A few chains, each a part of the way, some entries heard again. */
const hearPart = async (from: PharmacyPc, to: PharmacyPc, chance: Chance): Promise<void> => {
  if (from === to) return
  const held = new Map((await to.core.log.heads()).map(({ deviceId, sequence }) => [deviceId, sequence]))
  for (const { deviceId } of chance.shuffled(await from.core.log.heads())) {
    const after = Math.max(0, (held.get(deviceId) ?? 0) - chance.below(3))
    await to.core.log.receive(chance.shuffled(await from.core.log.read(deviceId, after, 1 + chance.below(20))))
  }
}

const meet = async (all: readonly PharmacyPc[], chance: Chance): Promise<void> => {
  const pairs = all.flatMap(from => all.filter(to => to !== from).map(to => [from, to] as const))
  for (let round = 0; round < 2; round++) {
    for (const [from, to] of chance.shuffled(pairs)) await bring(from, to, 1 + chance.below(30))
  }
}

type Rows = Map<string, string[]>

/** Every row of every projection table, as text, in an order of its own. */
export const projectedRows = async ({ db }: PharmacyPc): Promise<Rows> => {
  const rows: Rows = new Map()
  for (const table of projectionTables) {
    if ('of' in table) continue
    const all = await db.selectFrom(table.name).selectAll().execute()
    rows.set(table.name, all.map(row => JSON.stringify(row)).sort())
  }
  return rows
}

export const compareRows = (who: string, got: Rows, expected: Rows): void => {
  for (const [table, rows] of expected) {
    const others = got.get(table) ?? []
    const missing = rows.filter(row => !others.includes(row))
    const extra = others.filter(row => !rows.includes(row))
    if (missing.length === 0 && extra.length === 0 && rows.length === others.length) continue
    const shown = [...missing.slice(0, 3).map(row => `- ${row}`), ...extra.slice(0, 3).map(row => `+ ${row}`)]
    throw new Error(`${who} differ in ${table}:\n${shown.join('\n')}`)
  }
}
