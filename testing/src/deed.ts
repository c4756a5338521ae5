import type { Chance } from './chance.ts'
import type { PharmacyPc } from './pharmacy-pc.ts'

/**
 * One thing that somebody does at a PC, chosen by chance from what that PC knows at the moment. Each capability brings
 * its own; the random pharmacy does them on PCs apart. A refusal is a fine answer.
 */
export type Deed = (pc: PharmacyPc, chance: Chance) => Promise<unknown>

/** Picks one of a list. Now and then, and when the list is empty, it answers `unheardOf`, which no PC knows. */
export const someOf = <T, U>(chance: Chance, those: readonly T[], unheardOf: U): T | U =>
  those.length === 0 || chance.below(20) === 0 ? unheardOf : chance.pick(those)
