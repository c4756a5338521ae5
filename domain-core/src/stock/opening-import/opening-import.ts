/**
 * Imports a shop's own workbook as its opening stock. Each product is stocked if it isn't yet, and gets one opening count with
 * a batch for each row. The count remembers its rows, so that no workbook is counted twice.
 */
import { standingHere } from '../../catalogue/merges/standing-products.ts'
import type { PackLevel } from '../../catalogue/pack-levels/pack-levels.ts'
import type { AddLocalProductIn } from '../../catalogue/product-commands.ts'
import { findProduct, readProducts, stockItemFor } from '../../catalogue/products.ts'
import { asOfOneMoment } from '../../database/one-moment.ts'
import type { Db, Transaction } from '../../database/tables.ts'
import { nextTurn } from '../../database/turns.ts'
import type { Add } from '../../log/write-entries.ts'
import type { Actor, WriteAs } from '../../people/actor.ts'
import { isRecord } from '../../vocabulary/checks.ts'
import { type Hasher, idMadeOf } from '../../vocabulary/made-id.ts'
import { DomainError, refuse } from '../../vocabulary/refusal.ts'
import { isCounted } from '../counts/counted-stock-items.ts'
import type { OpeningCountIn } from '../counts/opening-counts.ts'
import { rowNameKey } from './cell-text.ts'
import { type ImportMatchesDeps, openImportMatches } from './import-matches.ts'
import { existingLocalFor, packLevelFor } from './import-packs.ts'
import type { ImportDecision, ImportOutcome, OutcomeProblem, WorkbookRow } from './import-records.ts'
import { readImportRow } from './import-rows.ts'
import { checkedRows, importedRows, localByName, refuseUnlessCounts, requireImporter, STOCKS } from './known-rows.ts'
import { type CountingRow, judgeRows, keepsOut } from './row-faults.ts'
import { looseUnit, newPackName } from './row-packs.ts'

const DECISIONS_MAX = 20_000

interface ImportRow extends CountingRow {
  row: number
  /** Null for a product that is still to be added. */
  productId: string | null
  addAnother: boolean
}

/** The rows of one product. */
type ImportGroup = readonly ImportRow[]

interface Importing {
  file: string
  by: string | undefined
}

export interface OpeningImportDeps extends ImportMatchesDeps {
  hasher: Hasher
  writeAs: WriteAs
  addLocalProductIn: AddLocalProductIn
  openingCountIn: OpeningCountIn
}

export const openOpeningImport = (deps: OpeningImportDeps) => {
  const { db, scope, hasher, countryPack, requireActor, writeAs, addLocalProductIn, openingCountIn } = deps

  /** Groups the rows by product, and answers those that can't be placed. */
  const importGroups = async (db: Db, file: string, decisions: readonly ImportDecision[]) => {
    const imported = await importedRows(
      db,
      scope,
      file,
      decisions.map(({ row }) => row),
    )
    const readings = decisions.map(({ row }) => readImportRow(row, countryPack.currency))
    const chosen = decisions.flatMap(({ productId }) => (productId === null ? [] : [productId]))
    const standing = await standingHere(db, scope, chosen)
    const products = await readProducts(db, scope, chosen.map(standing))
    const repeating = readings.flatMap(({ read }, at) =>
      read && decisions[at]!.productId === null && decisions[at]!.addAnother !== true ? [read] : [],
    )
    const own = await localByName(db, scope, repeating)

    /** The row with its product and pack, or why it can't be imported. */
    const place = (decision: ImportDecision, at: number): ImportRow | OutcomeProblem => {
      const { productId, packLevel: asked, addAnother = false } = decision
      const { row } = decision.row
      if (imported.has(row)) return 'imported'
      const reading = readings[at]!
      const { read } = reading
      if (!read) return reading.problem
      if (productId === null) {
        const existing = addAnother ? null : existingLocalFor(own, read)
        return { row, read, addAnother, ...(existing ?? { productId, packLevel: newPackName(read) }) }
      }
      const product = products.get(standing(productId))
      if (!product) return 'unknownProduct'
      const { packLevels } = product
      const named = packLevels.find(({ name }) => name === asked)
      const isLoose = !named && asked !== undefined && asked === looseUnit(product)
      // If the product has lost the pack that was chosen, its only other one isn't taken instead.
      const isLost = typeof asked === 'string' && !named && read.pack === null
      const packLevel = isLoose || isLost ? null : (named?.name ?? packLevelFor(read, packLevels))
      if (packLevel === null && !isLoose) return 'pickPack'
      return { row, read, addAnother, productId: product.productId, packLevel }
    }

    const refused: ImportOutcome[] = []
    const placed: ImportRow[] = []
    for (const [at, decision] of decisions.entries()) {
      const row = place(decision, at)
      if (typeof row === 'string') refused.push(refusedRow(decision.row.row, row))
      else placed.push(row)
    }

    const groups = Map.groupBy(placed, ({ productId, read }) => productId ?? `new ${rowNameKey(read.name)}`)
    return { groups: [...groups.values()], refused }
  }

  /**
   * The product that the rows add. Its id is made of them and what they say: so PCs apart that import the same rows add one
   * product, and not two with double the stock.
   */
  const newProductOf = (file: string, rows: readonly ImportRow[], packLevels: PackLevel[]) => {
    const { name, unit } = rows[0]!.read
    const pack = packLevels[0]!
    const said = {
      business: scope.businessId,
      file,
      rows: rows.map(({ row }) => row),
      name: name.replace(/\s+/g, ' '),
      packLevels,
      baseUnit: unit ?? (pack.baseUnits === 1 ? pack.name : 'unit'),
      addAnother: rows.some(({ addAnother }) => addAnother),
    }
    return { ...said, productId: idMadeOf(hasher, `imported-product|${JSON.stringify(said)}`) }
  }

  const groupIn = async (
    trx: Transaction,
    add: Add,
    actor: Actor,
    file: string,
    group: ImportGroup,
  ): Promise<ImportOutcome[]> => {
    const known = group[0]!.productId
    const stocked = known === null ? null : await stockItemFor(trx, scope, known)
    if (stocked && (await isCounted(trx, stocked.stockItemId))) return refusedRows(group, 'counted')
    const { faults, packLevels, prices } = judgeRows(group, known === null ? null : { stocked: stocked !== null })
    const refused = faults.flatMap((fault, at) => (keepsOut(fault) ? refusedRows([group[at]!], fault) : []))
    const rows = faults.flatMap((fault, at) => (keepsOut(fault) ? [] : [group[at]!]))
    if (rows.length === 0) return refused

    const added = known === null ? newProductOf(file, rows, packLevels) : null
    const productId = known ?? added!.productId
    const newProduct = added !== null && !(await findProduct(trx, scope, productId))
    if (newProduct) await addLocalProductIn(add, actor, added)
    const batches = rows.map(({ read: { quantity, batchNumber, expiry, costPerPack }, packLevel }) => ({
      parts: [{ packLevel, quantity }],
      packLevel,
      batchNumber,
      expiry,
      // A batch is kept in a pack, and a single unit's cost isn't a pack's.
      costPerPack: packLevel === null ? null : costPerPack,
    }))
    const source = { file, rows: rows.map(({ row }) => row) }
    await openingCountIn(trx, add, actor, { productId, prices, batches }, source)
    const imported = { outcome: 'imported', problem: null, detail: null, productId, newProduct } as const
    return [...refused, ...rows.map(({ row }) => ({ row, ...imported }))]
  }

  /** Imports the groups in one transaction, for which everybody else waits. */
  const writeGroups = ({ file, by }: Importing, groups: readonly ImportGroup[]): Promise<ImportOutcome[]> =>
    writeAs(STOCKS, async (trx, add, actor) => {
      refuseUnlessCounts(actor)
      if (by !== undefined && actor.staff.staffMemberId !== by) refuse('notSignedIn', 'Somebody else is signed in.')
      const outcomes: ImportOutcome[] = []
      for (const group of groups) outcomes.push(...(await groupIn(trx, add, actor, file, group)))
      return outcomes
    })

  /**
   * If one product is refused, the whole transaction is taken back. Then each product is imported in a transaction of its own.
   */
  const importAll = async (importing: Importing, groups: readonly ImportGroup[]): Promise<ImportOutcome[]> => {
    try {
      return await writeGroups(importing, groups)
    } catch (error) {
      if (!(error instanceof DomainError) || STOPPING.has(error.code)) throw error
      const [only, ...others] = groups
      if (only && others.length === 0) return refusedRows(only, 'refused', error.message)
    }
    const outcomes: ImportOutcome[] = []
    for (const group of groups) {
      await nextTurn()
      outcomes.push(...(await importAll(importing, [group])))
    }
    return outcomes
  }

  return {
    queries: openImportMatches(deps),
    commands: {
      /**
       * All rows of a product must come in one call. Sales wait while a call runs, so the caller cuts the products by the time
       * they take, not by their number.
       */
      importOpeningStock: async (asked: {
        file: string
        rows: ImportDecision[]
        /** The person who began the import. Nothing more is imported once somebody else is signed in. */
        by?: string
      }): Promise<{ rows: ImportOutcome[] }> => {
        const { file, by } = asked
        if (typeof file !== 'string' || file === '') refuse('invalidImport', 'Say which workbook this is.')
        const decisions = checkedDecisions(asked.rows)
        await requireImporter(db, requireActor)
        const { groups, refused } = await asOfOneMoment(db, db => importGroups(db, file, decisions))
        const outcomes = [...refused, ...(groups.length === 0 ? [] : await importAll({ file, by }, groups))]
        const byRow = new Map(outcomes.map(outcome => [outcome.row, outcome]))
        return { rows: decisions.map(({ row }) => byRow.get(row.row)!) }
      },
    },
  }
}

/** The refusals that end the whole import, since the person who began it can't go on. */
const STOPPING: ReadonlySet<string> = new Set(['notSignedIn', 'mustChangePin', 'notPermitted'])

const refusedRow = (row: number, problem: OutcomeProblem, detail: string | null = null): ImportOutcome => ({
  row,
  outcome: 'refused',
  problem,
  detail,
  productId: null,
  newProduct: false,
})

const refusedRows = (rows: readonly ImportRow[], problem: OutcomeProblem, detail: string | null = null) =>
  rows.map(({ row }) => refusedRow(row, problem, detail))

const checkedDecisions = (asked: unknown): ImportDecision[] => {
  if (!Array.isArray(asked)) return refuse('invalidImport', 'Send the rows to import.')
  const rows: WorkbookRow[] = checkedRows(
    asked.map(decision => (isRecord(decision) ? decision.row : null)),
    DECISIONS_MAX,
  )
  const seen = new Set<number>()
  return rows.map((row, at) => {
    const { productId, packLevel, addAnother } = asked[at]
    if (productId !== null && typeof productId !== 'string') {
      refuse('invalidImport', "Name each row's Product, or none.")
    }
    if (addAnother !== undefined && typeof addAnother !== 'boolean') {
      refuse('invalidImport', 'Say whether to add another Product, or leave it out.')
    }
    if (seen.size === seen.add(row.row).size) refuse('invalidImport', 'Each row comes once.')
    return { row, productId, packLevel, addAnother }
  })
}
