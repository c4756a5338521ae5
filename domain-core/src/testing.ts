/** What tests and benchmarks may reach besides the core itself. */
export { writeEntriesOf } from './core.ts'
export { projectionTables } from './database/tables.ts'
export { canonicalJson } from './log/canonical-json.ts'
export type { RecordSale } from './selling/sale-recording.ts'
