export { type Core, type CoreDeps, DEVICE_ID_META, openDomainCore } from './core.ts'
export { isDamaged } from './database/failure.ts'
export { type PostgresClient, type PostgresPool, postgresDialect } from './database/postgres.ts'
export type { SqliteConnection, SqliteStatement } from './database/sqlite.ts'
export { reusingStatements, sqliteDialect, tellingFailures } from './database/sqlite.ts'
export type { Db, Transaction } from './database/tables.ts'
export { nextTurn } from './database/turns.ts'
export { type EntryRow, loggedEntryOf, SIGNED_COLUMNS } from './log/entries.ts'
export type { Entry } from './log/entry.ts'
export { isEnvelope } from './log/envelope.ts'
export type { MetricAnswer, MetricContext, MetricRequest } from './metrics/ask.ts'
export { METRIC_CATALOGUE, METRIC_NAMES, type MetricName } from './metrics/metrics.ts'
export { type DeviceRetirement, retirementText } from './oversight/retirement-statement.ts'
export { copyRecorded, type RecordedCopy } from './projections/recorded-copy.ts'
export type { ProtectedAction } from './selling/approvals/approval.ts'
export { addressOfTown, receiptActions } from './selling/receipts/receipt-actions.ts'
export type { ReceiptDocument } from './selling/receipts/receipts.ts'
export type { TaxDay } from './selling/tax/tax-days.ts'
export type { TaxDocument } from './selling/tax/tax-documents.ts'
export type {
  ImportDecision,
  ImportOutcome,
  OpeningImportMatch,
  WorkbookCell,
  WorkbookRow,
} from './stock/opening-import/import-records.ts'
export type { PurchaseOrderView } from './stock/orders/purchase-orders.ts'
export type { ListPage } from './vocabulary/lists.ts'
export { DomainError } from './vocabulary/refusal.ts'
export type { Scope } from './vocabulary/scope.ts'
