import type { Chance } from './chance.ts'
import type { PharmacyPc } from './pharmacy-pc.ts'

/**
 * One thing that somebody does at a PC, chosen by chance from what that PC knows at the moment. Each capability brings
 * its own; the random pharmacy does them on PCs apart. A refusal is a fine answer.
 */
export type Deed = (pc: PharmacyPc, chance: Chance) => Promise<unknown>
