import { projectionTables } from '@corvessa/domain-core/testing'
import { changed, openBrokenPc } from './broken-pc.ts'
import { type Chance, chanceOf } from './chance.ts'
import { type CloudKey, checkedWith, openCloudKey, SAID_TIMES } from './cloud-key.ts'
import type { Deed } from './deed.ts'
import { ANY_SIGNATURE, openPc, type PharmacyPc } from './pharmacy-pc.ts'
import { stockListsOf } from './stock-lists.ts'
import { keysOf, openSync, type SyncingPc, syncThroughPipe } from './sync-pipe.ts'

/**
 * Several PCs of one pharmacy do random things while apart, and meet now and then: mostly they sync, and sometimes one gets
 * others' entries in any order, in parts, with gaps, and some of them twice. Some PCs are cut off for long, start again, are
 * retired or learn late which PCs were. In the end every PC must hold the same rows in every projection table, and the same
 * rows again when it works them out anew from the log.
 */
export interface RandomPharmacy {
  seed: number
  deeds: readonly Deed[]
  pcs?: number
  /** How many times something happens: a deed, a meeting, a clock that moves. */
  steps?: number
  /** Records what all PCs have before they are apart. */
  start?: (pcs: readonly PharmacyPc[]) => Promise<void>
  /** One more PC records well-signed nonsense, which all others hear of. */
  withBrokenPc?: boolean
  /** One more PC records again what others did. Its entries often come first, and must make no PC work everything out anew. */
  withCopyingPc?: boolean
}

export const runRandomPharmacy = async (run: RandomPharmacy): Promise<void> => {
  const { seed, deeds, pcs: count = 3, steps = 120, start, withBrokenPc = false, withCopyingPc = false } = run
  const chance = chanceOf(seed)
  const cloud = openCloudKey()
  const pcs = await Promise.all([...'abcdefgh'].slice(0, count).map(openRandomPc))
  const brokenPc = openBrokenPc(chance)
  const keys = keysOf(pcs)
  keys.add(brokenPc.deviceId, brokenPc.key.publicKey)
  const nodes = new Map(pcs.map(pc => [pc, openSync(pc, keys)]))

  /** What happens at a PC besides what people do there, and how often in a hundred times. */
  const besides: readonly [often: number, happens: (pc: RandomPc) => Promise<unknown>][] = [
    [8, pc => meet(nodes, chance.pick(pcs), pc, chance)],
    [4, pc => hearPart(chance.pick(pcs), pc, chance)],
    [2, pc => pc.cutOffOrNot()],
    [1, pc => pc.core.rebuildProjections()],
    [1, pc => pc.startAgain()],
    [1, pc => pc.learn(cloud)],
    [1, async pc => pc.trusts(cloud) && retire(pc, chance.pick(pcs), cloud, chance)],
    [withBrokenPc ? 8 : 0, brokenPc.meet],
    [withCopyingPc ? 8 : 0, pc => brokenPc.copySome(chance.pick(pcs), pc)],
  ]
  const happenings = besides.flatMap(([often, happens]) => Array.from({ length: often }, () => happens))
  const deed = (pc: RandomPc) =>
    chance
      .pick(deeds)(chance.below(3) === 0 ? withBrokenPage(pc, chance) : pc, chance)
      .catch(passRefusal)

  try {
    await start?.(pcs)
    for (let step = 0; step < steps; step++) {
      const pc = chance.pick(pcs)
      // Now and then days pass at once, so that what waits for a week comes to its end.
      if (chance.below(60) === 0) for (const { clock } of pcs) clock.now += chance.below(5 * DAY)
      if (chance.below(3) === 0) pc.clock.proof = `cloud-1.${pc.clock.now}.${ANY_SIGNATURE}`
      // Mostly forward; sometimes put back or far off, as clocks at counters are.
      pc.clock.now += chance.below(50) === 0 ? chance.below(2_400_000) - 1_200_000 : chance.below(60_000)
      await (happenings[chance.below(100)] ?? deed)(pc)
    }
    await brokenPc.tellAll(pcs[0]!)
    for (const pc of pcs) if (pc.isCutOff()) await pc.cutOffOrNot()
    for (let round = 0; round < 2; round++) {
      for (const pc of chance.shuffled(pcs)) for (const other of pcs) await meet(nodes, pc, other, chance)
    }
    for (const pc of pcs) {
      await pc.learn(cloud)
      if (withCopyingPc && (await isRebuildDue(pc)))
        throw new Error(`Seed ${seed}: a copy has everything worked out anew.`)
      await pc.startAgain()
    }
    const [first, ...others] = await Promise.all(pcs.map(projectedRows))
    const problem = first!.get('exceptions')?.find(row => row.includes('"mergeProblem"'))
    if (problem) throw new Error(`Seed ${seed}: a rule for changes made apart has failed: ${problem}`)
    for (const [at, rows] of others.entries()) compareRows(`Seed ${seed}: PC ${at + 1} and PC 0`, rows, first!)
    const lists = await stockListsOf(pcs[0]!)
    for (const [at, pc] of pcs.entries()) {
      await pc.core.rebuildProjections()
      compareRows(`Seed ${seed}: PC ${at} before and after a rebuild`, await projectedRows(pc), first!)
      compareRows(`Seed ${seed}: PC ${at} after a rebuild and PC 0 before`, await stockListsOf(pc), lists)
    }
  } finally {
    await Promise.all(pcs.map(pc => pc.close()))
  }
}

const DAY = 86_400_000

interface RandomPc extends PharmacyPc {
  /** Whether it hears only of others who are cut off too. */
  isCutOff(): boolean
  cutOffOrNot(): Promise<void>
  trusts(cloud: CloudKey): boolean
  learn(cloud: CloudKey): Promise<unknown>
  /** All that a start does to the records; whoever is signed in stays. */
  startAgain(): Promise<unknown>
}

const openRandomPc = async (name: string): Promise<RandomPc> => {
  let cutOff = false
  const keys = new Set<CloudKey>()
  const timeProofs = {
    ...checkedWith(keys),
    provenTime: (proof: string) => (keys.size > 0 ? SAID_TIMES.provenTime(proof) || null : null),
  }
  const pc = await openPc(name, { timeProofs })
  return {
    ...pc,
    isCutOff: () => cutOff,
    cutOffOrNot: async () => {
      cutOff = !cutOff
    },
    trusts: cloud => keys.has(cloud),
    learn: cloud => {
      keys.add(cloud)
      return pc.core.reattest()
    },
    startAgain: () => openPc(name, { db: pc.db, timeProofs }),
  }
}

/** What its page sends may hold anything: it is refused, or done, and never a fault. */
const withBrokenPage = (pc: RandomPc, chance: Chance): RandomPc => {
  const execute = ({ type, ...command }: { type: string }) =>
    pc.core.execute({ ...Object(changed(command, chance)), type } as never)
  return { ...pc, core: { ...pc.core, execute: execute as PharmacyPc['core']['execute'] } }
}

export const passRefusal = (error: unknown) => {
  if (!(error instanceof Error && error.name === 'DomainError')) throw error
}

const retire = async (by: PharmacyPc, { core, clock }: PharmacyPc, cloud: CloudKey, chance: Chance) => {
  const { id: deviceId, pharmacyId } = core.device
  const retiredAt = clock.now - chance.below(600_000)
  const statement = { pharmacyId, deviceId, retiredAt, replacedBy: null, held: null, by: null }
  const reason = chance.pick(['lost', 'stolen', 'unused'] as const)
  await by.core.recordRetirements([cloud.retirement({ ...statement, reason, dataLoss: chance.below(2) === 0 })])
}

/**
 * Sends a PC parts of a few chains, some entries twice, and some before those that they follow. People go on before everything
 * that follows from them is worked out.
 */
const hearPart = async (from: RandomPc, to: RandomPc, chance: Chance): Promise<void> => {
  if (from === to || from.isCutOff() !== to.isCutOff()) return
  const held = new Map((await to.core.log.heads()).map(({ deviceId, sequence }) => [deviceId, sequence]))
  for (const { deviceId } of chance.shuffled(await from.core.log.heads())) {
    const after = Math.max(0, (held.get(deviceId) ?? 0) - 2 + chance.below(5))
    await to.core.log.takeIn(chance.shuffled(await from.core.log.read(deviceId, after, 1 + chance.below(20))))
  }
}

/** Two PCs sync, unless only one of them is cut off. */
const meet = async (nodes: Map<RandomPc, SyncingPc>, one: RandomPc, other: RandomPc, chance: Chance): Promise<void> => {
  const pair = [nodes.get(one)!, nodes.get(other)!] as const
  if (one !== other && one.isCutOff() === other.isCutOff()) await syncThroughPipe(pair, chance)
  const problems = pair.flatMap(({ node }) => [...node.failures.map(({ error }) => error), ...node.refused])
  if (problems.length > 0) throw new Error(`Sync between PCs that do nothing wrong: ${JSON.stringify(problems[0])}`)
}

/** Whether its next start works everything out anew. */
export const isRebuildDue = async ({ db }: PharmacyPc): Promise<boolean> => {
  const version = db.selectFrom('core_meta').select('value').where('key', '=', 'projectionsVersion')
  return (await version.executeTakeFirst())?.value === 'due'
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
