import type { CountryPack } from '@corvessa/country-pack-ghana'
import { openStockAnalytics } from './analytics/lists/stock-analytics.ts'
import { openAskedNotStocked } from './catalogue/asked-not-stocked.ts'
import { openContributionPages } from './catalogue/contribution-pages.ts'
import { openGroupLists } from './catalogue/group-lists.ts'
import { openGroupMembers } from './catalogue/group-members.ts'
import { openLookAlikes } from './catalogue/look-alikes.ts'
import { openMasterCatalogue, providedMasterCatalogue } from './catalogue/master-catalogue/catalogue-copies.ts'
import { openProductMerges } from './catalogue/merges/product-merges.ts'
import { openPackLevelChanges } from './catalogue/pack-levels/pack-level-changes.ts'
import { openPriceReviews } from './catalogue/prices/price-reviews.ts'
import { openPrices } from './catalogue/prices/prices.ts'
import { openProductCommands } from './catalogue/product-commands.ts'
import { openProductGroups } from './catalogue/product-groups.ts'
import { openProductSearch } from './catalogue/product-search.ts'
import { openStockItems } from './catalogue/stock-items.ts'
import { openTilePlacements } from './catalogue/tile-placements.ts'
import { openTiles } from './catalogue/tiles.ts'
import { tableColumns } from './database/dialect.ts'
import { openWhole } from './database/opening.ts'
import { createCatalogue, createLog } from './database/schema.ts'
import type { Db, Transaction } from './database/tables.ts'
import { dispatcher } from './dispatch.ts'
import type { AppendDeps } from './log/append.ts'
import { writeMeta } from './log/core-meta.ts'
import type { Entry } from './log/entry.ts'
import { openEntryLog } from './log/entry-log.ts'
import { readLog, readTops } from './log/reads.ts'
import { openReattest } from './log/reattest.ts'
import { type OwnEntriesWatch, openWriteEntries, type WriteEntriesWithIds } from './log/write-entries.ts'
import { openDispensing } from './medicines/dispensing-at-sale.ts'
import { openDispensingRecords } from './medicines/dispensing-records.ts'
import { openDuty } from './medicines/duty.ts'
import { openPatientLists } from './medicines/patient-lists.ts'
import { openPatients } from './medicines/patients.ts'
import { openPharmacists } from './medicines/pharmacists.ts'
import { openRegistrations } from './medicines/registrations.ts'
import { openMetrics } from './metrics/ask.ts'
import { openCatalogueUseReads } from './metrics/catalogue-use.ts'
import { openLookUps } from './metrics/look-ups.ts'
import { openActivityReads } from './oversight/activity-reads.ts'
import { openChainSplits } from './oversight/chain-splits.ts'
import { openClockChanges } from './oversight/clock-changes.ts'
import { openExceptionReads } from './oversight/exception-reads.ts'
import { openLostChanges } from './oversight/lost-changes.ts'
import { openPcNames } from './oversight/pc-names.ts'
import { openRecoveries } from './oversight/recoveries.ts'
import { checkRetirement, openRetirements } from './oversight/retirements.ts'
import { openSeenMarks } from './oversight/seen-marks.ts'
import { openUnsent } from './oversight/unsent.ts'
import { openWaitingCounts } from './oversight/waiting-counts.ts'
import { openPharmacySettings } from './people/pharmacy-settings.ts'
import type { PinHasher } from './people/pins.ts'
import { openStaff } from './people/staff.ts'
import { readStaffHere, readStaffMember } from './people/staff-members.ts'
import { openProjectionEngine } from './projections/engine.ts'
import { holdsKeptEntries, openAwaitedEntries } from './projections/joining.ts'
import { projectionRules } from './projections/projection-rules.ts'
import { type NoteWorkedOut, openProjections, rebuildProjections, workOutKept } from './projections/rebuild.ts'
import type { OpenTurn } from './projections/turns-of-work.ts'
import { openHeldApprovals } from './selling/approvals/approval.ts'
import { openProtectedActions } from './selling/approvals/protected-actions.ts'
import { openCreditAccounts } from './selling/credit/credit-accounts.ts'
import { openCreditLists } from './selling/credit/credit-lists.ts'
import { openCreditOwedReads } from './selling/credit/credit-owed.ts'
import { openCreditPayments } from './selling/credit/credit-payments.ts'
import { openMomoReferences } from './selling/payments/momo-references.ts'
import { openReceipts } from './selling/receipts/receipts.ts'
import { openReturnLists } from './selling/returns/return-lists.ts'
import { openReturns } from './selling/returns/returns.ts'
import { openReturnSales } from './selling/returns/sales-to-return.ts'
import { openUnseenReturns } from './selling/returns/unseen-returns.ts'
import { openPriceChangeCheck } from './selling/sales/price-change-check.ts'
import { openSaleRecording } from './selling/sales/sale-recording.ts'
import { openSaleView } from './selling/sales/sale-view.ts'
import { openVoids } from './selling/sales/voids.ts'
import { openTaxDays } from './selling/tax/tax-days.ts'
import { openTaxDocuments } from './selling/tax/tax-documents.ts'
import { openSignupTax, openTaxRegistrations } from './selling/tax/tax-registrations.ts'
import { openCashPayouts } from './selling/tills/cash-payouts.ts'
import { openTillSessionReads } from './selling/tills/till-reads.ts'
import { openTillSales } from './selling/tills/till-sales.ts'
import { openTillSessions } from './selling/tills/till-sessions.ts'
import { openBatchDetails } from './stock/batches/batch-details.ts'
import { openCountApprovals } from './stock/counts/count-approvals.ts'
import { openCountLines } from './stock/counts/count-lines.ts'
import { openCountLists } from './stock/counts/count-lists.ts'
import { openItemsToCount } from './stock/counts/items-to-count.ts'
import { openOpeningCounts } from './stock/counts/opening-counts.ts'
import { openStockCounts } from './stock/counts/stock-counts.ts'
import { openDeliveries } from './stock/deliveries.ts'
import { openExpiryChecks } from './stock/expiry/expiry-checks.ts'
import { openExpiryLists } from './stock/expiry/expiry-lists.ts'
import { openOpeningImport } from './stock/opening-import/opening-import.ts'
import { openPurchaseOrders } from './stock/orders/purchase-orders.ts'
import { openReorderLevels } from './stock/orders/reorder-levels.ts'
import { openStockAdjustments } from './stock/stock-adjustments.ts'
import { openStockLists } from './stock/stock-lists.ts'
import { openSupplierLists } from './stock/suppliers/supplier-lists.ts'
import { openSupplierPayments } from './stock/suppliers/supplier-payments.ts'
import { openSuppliers } from './stock/suppliers/suppliers.ts'
import { calendarDateAt } from './vocabulary/calendar.ts'
import { refuse } from './vocabulary/refusal.ts'
import type { Scope } from './vocabulary/scope.ts'

export interface CoreDeps extends AppendDeps {
  db: Db
  ids: { next(): string }
  pins: PinHasher
  countryPack: CountryPack
  ownEntries?: OwnEntriesWatch
  /** The host holds the Master Catalogue itself. */
  catalogue?: 'provided'
  openTurn?: OpenTurn
  /** Called while the opening works everything out anew, as after an update: that may take minutes. */
  noteWorkedOut?: NoteWorkedOut
}

export type Core = Awaited<ReturnType<typeof openDomainCore>>

/**
 * Opens the core, the one object through which everything reaches the pharmacy's records. Each capability is opened here, with
 * those that it needs, and its commands and queries are added to the tables below.
 */
export const openDomainCore = async (deps: CoreDeps) => {
  const { db, clock, device, countryPack, timeProofs } = deps
  const engine = openProjectionEngine(projectionRules, deps.hasher, deps.openTurn)
  await openWhole(db, async db => {
    await refuseOldDatabase(db)
    await createLog(db)
    await createCatalogue(db, { provided: deps.catalogue === 'provided' })
    await openProjections(db, engine, countryPack.timeZone, deps.hasher.hash, deps.noteWorkedOut)
    await writeMeta(db, DEVICE_ID_META, device.id)
  })

  const noteJoined = (trx: Transaction, entry: Entry) => checkRetirement(trx, entry, timeProofs ?? null)
  const log = openEntryLog({
    db,
    pharmacyId: device.pharmacyId,
    now: clock.correctedNow,
    timeProofs: timeProofs ?? null,
    engine,
    noteJoined,
  })
  const { writeEntries, writeEntriesWithIds } = openWriteEntries({ ...deps, engine, noteJoined })
  const today = () => calendarDateAt(clock.correctedNow(), countryPack.timeZone)

  const scope: Scope = { businessId: device.businessId, pharmacyId: device.pharmacyId }
  const staff = openStaff({ ...deps, scope, writeEntries, today, addSignupTax: openSignupTax(scope) })
  const { requireActor, requireOwner, writeAs, mayReadDispensing } = staff
  const registrations = openRegistrations({ scope, writeAs })
  const duty = openDuty({ ...deps, ...staff, scope, today })
  const { dutyAtSale } = duty
  const dispensing = openDispensing({ ...deps, ...staff, scope, today, dutyAtSale })
  const pharmacists = openPharmacists({ ...deps, ...staff, scope, today, staffHere: staff.queries.staff })
  const settings = openPharmacySettings({ db, scope, writeAs, requireOwner, today })
  const patients = openPatients({ scope, ids: deps.ids, writeAs })
  const patientLists = openPatientLists({ db, pharmacyId: scope.pharmacyId, requireActor, mayReadDispensing })

  const tills = openTillSessions({ ...deps, ...staff, scope, endDutyForTill: duty.endDutyForTill })

  const approvals = openHeldApprovals(staff.sessionNumber)
  const acting = { db, scope, writeAs, requireActor, approvals }
  const products = openProductCommands({ ...deps, ...acting })
  const stockItems = openStockItems({ ...deps, ...acting })
  const prices = openPrices(acting)
  const priceReviews = openPriceReviews(acting)
  const packLevelChanges = openPackLevelChanges(acting)
  const productMerges = openProductMerges(acting)
  const askedNotStocked = openAskedNotStocked({ ...acting, timeZone: countryPack.timeZone })
  const batchDetails = openBatchDetails(acting)
  const deliveries = openDeliveries({ ...deps, ...acting, ...scope, findStockItem: stockItems.findStockItem })

  const stockCounts = openStockCounts({ ...deps, ...acting, ...stockItems })
  const countApprovals = openCountApprovals({ ...deps, ...acting, ...stockItems, today })
  const openingCounts = openOpeningCounts({ ...deps, ...acting, ...stockItems, today })
  const openingImport = openOpeningImport({ ...deps, ...acting, ...products, ...openingCounts })
  const stockAdjustments = openStockAdjustments({ ...deps, ...acting })
  const expiryChecks = openExpiryChecks({ ...deps, ...acting, ...stockItems, today })

  const suppliers = openSuppliers({ scope, ids: deps.ids, writeAs })
  const supplierPayments = openSupplierPayments({ ...deps, ...acting })
  const supplierLists = openSupplierLists(acting)
  const purchaseOrders = openPurchaseOrders({ ...deps, ...acting })

  const creditAccounts = openCreditAccounts({ ...deps, ...acting })
  const creditPayments = openCreditPayments({ ...deps, ...acting })
  const stockAnalytics = openStockAnalytics(acting)
  const taxDocuments = openTaxDocuments({ ...deps, ...acting })
  const taxRegistrations = openTaxRegistrations({ ...acting, clock, timeZone: countryPack.timeZone })
  const receipts = openReceipts({ db, scope, countryPack, requireActor })
  const selling = openSaleRecording({
    ...deps,
    ...acting,
    ...stockItems,
    ...dispensing,
    today,
    writeEntriesWithIds,
    ...taxRegistrations,
    chargeSale: creditPayments.chargeSale,
  })

  const returns = openReturns({ ...deps, ...acting, writeEntriesWithIds })
  const unseenReturns = openUnseenReturns({ ...deps, ...acting, ...stockItems, writeEntriesWithIds })
  const voids = openVoids({ ...deps, ...acting })
  const payouts = openCashPayouts({ ...deps, ...acting, scope })
  const protectedActions = openProtectedActions({
    ...deps,
    ...staff,
    ...acting,
    // The check of each kind of protected action, from the capability whose command carries the action out.
    checks: {
      priceChange: openPriceChangeCheck(stockItems.findStockItem),
      void: voids.checkVoid,
      ...returns.actionChecks,
      unseenReturn: unseenReturns.checkUnseenReturn,
      cashPayout: payouts.checkPayout,
      supplierAdjustment: supplierPayments.checkAdjustment,
      ...creditPayments.actionChecks,
      batchCorrection: batchDetails.checkCorrection,
      stockCount: countApprovals.checkCount,
      stockAdjustment: stockAdjustments.checkAdjustment,
    },
  })

  const isOwner = async (at: Db, staffMemberId: string) =>
    (await readStaffMember(at, scope, staffMemberId))?.owner === true
  const pcNames = openPcNames({ ...staff, db, pharmacyId: scope.pharmacyId, thisPc: device.id, writeEntries })
  const seenMarks = openSeenMarks({ ...staff, writeEntries, isOwner })

  const returnSales = openReturnSales({ ...deps, ...acting })
  const reading = { ...deps, ...acting }
  const activityReads = openActivityReads(reading)
  const exceptionReads = openExceptionReads(reading)
  const waitingCounts = openWaitingCounts({ ...acting, ...batchDetails, ...packLevelChanges, today })

  const commands = {
    ...staff.commands,
    ...registrations.commands,
    ...duty.commands,
    ...dispensing.commands,
    ...settings.commands,
    ...patients.commands,
    ...tills.commands,
    ...protectedActions.commands,
    ...voids.commands,
    ...returns.commands,
    ...unseenReturns.commands,
    ...payouts.commands,
    ...products.commands,
    ...stockItems.commands,
    ...prices.commands,
    ...priceReviews.commands,
    ...packLevelChanges.commands,
    ...productMerges.commands,
    ...deliveries.commands,
    ...batchDetails.commands,
    ...stockCounts.commands,
    ...countApprovals.commands,
    ...openingCounts.commands,
    ...openingImport.commands,
    ...stockAdjustments.commands,
    ...expiryChecks.commands,
    ...openReorderLevels(acting).commands,
    ...selling.commands,
    ...taxRegistrations.commands,
    ...askedNotStocked.commands,
    ...openTilePlacements(acting).commands,
    ...openProductGroups({ ...deps, ...acting }).commands,
    ...openGroupMembers({ ...deps, ...acting }).commands,
    ...creditAccounts.commands,
    ...creditPayments.commands,
    ...suppliers.commands,
    ...supplierPayments.commands,
    ...openMomoReferences(acting).commands,
    ...purchaseOrders.commands,
    ...pcNames.commands,
    ...seenMarks.commands,
  }
  const queries = {
    ...staff.queries,
    ...pharmacists.queries,
    ...openDispensingRecords({ ...deps, ...staff, scope }).queries,
    ...settings.queries,
    ...patientLists.queries,
    ...tills.queries,
    ...protectedActions.queries,
    ...openTillSales({ ...deps, scope }).queries,
    ...payouts.queries,
    ...openProductSearch({ db, scope }).queries,
    ...openLookAlikes({ db, scope }).queries,
    ...stockItems.queries,
    ...priceReviews.queries,
    ...packLevelChanges.queries,
    ...productMerges.queries,
    ...batchDetails.queries,
    ...openingImport.queries,
    ...openItemsToCount(acting).queries,
    ...openCountLists({ ...deps, ...acting }).queries,
    ...openCountLines(acting).queries,
    ...openExpiryLists({ ...staff, ...batchDetails, db, scope, countryPack, today }).queries,
    ...openStockLists({ ...staff, ...acting, ...stockItems, today }).queries,
    ...stockAnalytics.queries,
    ...askedNotStocked.queries,
    ...openTiles({ ...deps, scope }).queries,
    ...openGroupLists({ db, scope, countryPack, today }).queries,
    ...openSaleView({ db, scope }).queries,
    ...returnSales.queries,
    ...openReturnLists({ ...deps, ...acting }).queries,
    ...receipts.queries,
    ...taxRegistrations.queries,
    ...openTaxDays({ ...deps, ...acting }).queries,
    ...taxDocuments.queries,
    ...creditAccounts.queries,
    ...openCreditLists({ ...deps, ...acting }).queries,
    ...deliveries.queries,
    ...supplierLists.queries,
    ...purchaseOrders.queries,
    ...openLostChanges({ ...staff, db, pharmacyId: scope.pharmacyId }).queries,
    ...activityReads.queries,
    ...exceptionReads.queries,
    ...waitingCounts.queries,
    entries: () => readLog(db),
  }

  const core = {
    execute: dispatcher('command', commands),
    query: dispatcher('query', queries),
    device,
    giveUpSignIn: staff.giveUpSignIn,
    /**
     * For a quiet moment after the start: reads what the first search would otherwise wait seconds for, after years of trade.
     */
    readAhead: async () => {
      await returnSales.readAhead()
      await activityReads.readAhead()
      await stockAnalytics.readAhead(today())
    },
    log,
    rebuildProjections: () => rebuildProjections(db, engine),
    holdsKeptEntries: () => holdsKeptEntries(db),
    workOutKept: (worked: (done: number, of: number) => void) =>
      workOutKept(db, engine, countryPack.timeZone, deps.hasher.hash, worked),
    ...openAwaitedEntries(db),
    ...(deps.catalogue === 'provided' ? providedMasterCatalogue : openMasterCatalogue({ db, writeEntries })),
    wholeStockList: stockAnalytics.wholeStockList,
    taxDocumentPages: taxDocuments.taxDocumentPages,
    contributionPages: openContributionPages({ db, businessId: scope.businessId }),
    ...openReattest({ db, pharmacyId: scope.pharmacyId, timeProofs: timeProofs ?? null, engine }),
    ...openUnsent({ db, deviceId: device.id, writeEntries }),
    ...openClockChanges({ writeEntries }),
    ...openRetirements({ db, pharmacyId: scope.pharmacyId, writeEntries }),
    ...openRecoveries({ writeEntries, isOwner }),
    ...openChainSplits({ thisPc: device.id, writeEntries }),
    recordOwnerMarks: seenMarks.recordOwnerMarks,
    recordGivenName: pcNames.recordGivenName,
    pcNames: pcNames.pcNames,
    catalogueUse: openCatalogueUseReads({ db, scope, timeZone: countryPack.timeZone }),
    ownerReads: {
      ...activityReads.ownerReads,
      ...exceptionReads.ownerReads,
      ...waitingCounts.ownerReads,
      today,
      isOwner: (staffMemberId: string) => isOwner(db, staffMemberId),
      pcNames: pcNames.pcNames,
      ...openTillSessionReads(db, countryPack.timeZone),
      ...openMetrics({ db, scope, countryPack, clock }),
      ...openLookUps({ db, scope, countryPack }),
      ...openCreditOwedReads(db, scope.pharmacyId, clock.correctedNow),
      saleReceiptOfEntry: receipts.saleReceiptOfEntry,
      staffNames: async () => {
        const staff = await readStaffHere(db, scope)
        return staff.map(({ staffMemberId, name }) => ({ staffMemberId, name }))
      },
      newestEntryAt: async () => {
        const tops = await readTops(db)
        return tops.length === 0 ? null : Math.max(...tops.map(top => top.correctedTime))
      },
    },
  }
  recordings.set(core, writeEntriesWithIds)
  return core
}

const recordings = new WeakMap<object, WriteEntriesWithIds>()

/** For tests and benchmarks only. Everything else that a pharmacy records goes through a command. */
export const writeEntriesOf = (core: Core): WriteEntriesWithIds => recordings.get(core)!

/** The key in `core_meta` of this PC's id, for programs that bring its records back from its disk. */
export const DEVICE_ID_META = 'deviceId'

/**
 * Refuses the database of an early development build, whose entries can't sync with today's, before anything in it is changed.
 */
const refuseOldDatabase = async (db: Db): Promise<void> => {
  const evidence = await tableColumns(db, 'sync_evidence')
  if (evidence.length > 0 && !evidence.includes('against')) tooOld()
  const entries = await tableColumns(db, 'entries')
  if (entries.length === 0) return
  if (!entries.includes('order_key') || !entries.includes('time_proof')) tooOld()
  const first = await db
    .selectFrom('entries')
    .select(['id', 'device_id', 'sequence'])
    .orderBy('device_id')
    .orderBy('sequence')
    .limit(1)
    .executeTakeFirst()
  if (first && first.id !== `${first.device_id}-${first.sequence}`) tooOld()
}

const tooOld = (): never =>
  refuse(
    'databaseTooOld',
    "This database was made by an earlier development build of Corvessa, whose Entries can't sync with this one's, and can't be opened. Start afresh with a new, empty data folder (for example `--user-data-dir=<a new folder>`).",
  )
