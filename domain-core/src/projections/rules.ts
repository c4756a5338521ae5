import { noteClock } from '../oversight/clock-skew.ts'
import { exceptionsStep } from '../oversight/exceptions.ts'
import { noteRetiredDevice } from '../oversight/retirements.ts'
import type { ProjectionRules } from './engine.ts'
import { entryTypesByName } from './entry-types.ts'

/** The rules that every entry goes through, each at its place in the engine's order. */
export const projectionRules: ProjectionRules = {
  types: entryTypesByName,
  noteClock,
  noteRetiredDevice,
  exceptions: exceptionsStep(entryTypesByName),
  merge: {},
  replacedExceptions: [],
}
