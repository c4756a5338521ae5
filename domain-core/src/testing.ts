/** What tests and benchmarks may reach besides the core itself. */
export { recordSaleFacts } from './analytics/sale-facts.ts'
export { writeEntriesOf } from './core.ts'
export { projectionTables } from './database/tables.ts'
export { canonicalJson } from './log/canonical-json.ts'
export { replayPosition } from './log/position.ts'
export { projectionRules } from './projections/projection-rules.ts'
export type { RecordSale } from './selling/sales/sale-recording.ts'
export { recordMovement } from './stock/stock-movements.ts'
