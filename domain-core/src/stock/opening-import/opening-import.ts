/**
 * Imports a shop's own workbook as its opening stock. Each product is stocked if it isn't yet, and gets one opening count with
 * a batch for each row. The count remembers its rows, so that no workbook is counted twice.
 */
import { standingHere } from '../../catalogue/merges/standing-products.ts'
import { type PackLevel, samePackLevel } from '../../catalogue/pack-levels/pack-levels.ts'
import type { AddLocalProductIn } from '../../catalogue/product-commands.ts'
import { findProduct, type LevelPrice, readProducts, stockItemFor } from '../../catalogue/products.ts'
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
import type { ImportDecision, ImportOutcome, ImportRowRead, OutcomeProblem, WorkbookRow } from './import-records.ts'
import { readImportRow } from './import-rows.ts'
import { checkedRows, importedRows, localByName, refuseUnlessCounts, requireImporter, STOCKS } from './known-rows.ts'
import { lacksPackSizes, looseUnit, newPackName } from './row-packs.ts'

const DECISIONS_MAX = 20_000

interface GroupRow {
  row: number
  read: ImportRowRead
  /** Null when it counts single units, of which the product has no pack. */
  packLevel: string | null
}

/** The rows of one product. */
interface ImportGroup {
  /** Null for a product that is still to be added, with the packs that its rows name. */
  productId: string | null
  name: string
  rows: GroupRow[]
  packLevels: PackLevel[]
  baseUnit: string
  addAnother: boolean
}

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

  /** Groups the rows by product, and answers those that can't be imported. */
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

    const groups = new Map<string, ImportGroup>()
    const refused: ImportOutcome[] = []
    const join = (key: string, made: Omit<ImportGroup, 'rows'>, row: GroupRow) => {
      const group = groups.get(key) ?? { ...made, rows: [] }
      group.rows.push(row)
      groups.set(key, group)
    }
    const known = (productId: string) => ({ productId, name: '', packLevels: [], baseUnit: '', addAnother: false })

    /** Adds the row to its product's group. Answers why it can't, or null. */
    const place = ({ row: { row }, ...decision }: ImportDecision, at: number): OutcomeProblem | null => {
      if (imported.has(row)) return 'imported'
      const reading = readings[at]!
      const { read } = reading
      if (!read) return reading.problem
      const addAnother = decision.addAnother === true
      if (decision.productId !== null) {
        const product = products.get(standing(decision.productId))
        if (!product) return 'unknownProduct'
        const { packLevels } = product
        const named = packLevels.find(({ name }) => name === decision.packLevel)
        const isLoose = !named && decision.packLevel !== undefined && decision.packLevel === looseUnit(product)
        // If the product has lost the pack that was chosen, its only other one isn't taken instead.
        const isLost = typeof decision.packLevel === 'string' && !named && read.pack === null
        const packLevel = named?.name ?? (isLost ? null : packLevelFor(read, packLevels))
        if (packLevel === null && !isLoose) return 'pickPack'
        join(product.productId, known(product.productId), { row, read, packLevel: isLoose ? null : packLevel })
        return null
      }
      const existing = addAnother ? null : existingLocalFor(own, read)
      if (existing) {
        const { productId, packLevel } = existing
        join(productId, known(productId), { row, read, packLevel })
        return null
      }
      const key = `new ${rowNameKey(read.name)}`
      const pack = { name: newPackName(read), baseUnits: read.unitsPerPack ?? 1 }
      const level = groups.get(key)?.packLevels.find(({ name }) => samePackLevel(name, pack.name))
      if (level && level.baseUnits !== pack.baseUnits) return 'packClash'
      const made = {
        productId: null,
        name: read.name.replace(/\s+/g, ' '),
        packLevels: [],
        baseUnit: read.unit ?? (pack.baseUnits === 1 ? pack.name : 'unit'),
        addAnother: false,
      }
      join(key, made, { row, read, packLevel: level?.name ?? pack.name })
      const group = groups.get(key)!
      if (!level) group.packLevels.push(pack)
      group.addAnother ||= addAnother
      return null
    }
    for (const [at, decision] of decisions.entries()) {
      const problem = place(decision, at)
      if (problem !== null) refused.push(refusedRow(decision.row.row, problem))
    }
    return { groups: [...groups.values()], refused }
  }

  /**
   * Made of the rows and what they say. So PCs apart that import the same rows add one product, and not two with double the
   * stock.
   */
  const newProductId = (file: string, { name, packLevels, baseUnit, rows, addAnother }: ImportGroup): string => {
    const said = {
      business: scope.businessId,
      file,
      rows: rows.map(({ row }) => row),
      name,
      packLevels,
      baseUnit,
      addAnother,
    }
    return idMadeOf(hasher, `imported-product|${JSON.stringify(said)}`)
  }

  const groupIn = async (
    trx: Transaction,
    add: Add,
    actor: Actor,
    file: string,
    group: ImportGroup,
  ): Promise<ImportOutcome[]> => {
    const { name, packLevels, baseUnit, rows } = group
    const prices = firstPrices(rows)
    const productId = group.productId ?? newProductId(file, group)
    const newProduct = group.productId === null && !(await findProduct(trx, scope, productId))
    const stocked = newProduct ? null : await stockItemFor(trx, scope, productId)
    if (stocked && (await isCounted(trx, stocked.stockItemId))) return refusedRows(group, 'counted')
    if (newProduct && lacksPackSizes(rows.map(({ read }) => read))) return refusedRows(group, 'unsized')
    if (!stocked && prices.length === 0) return refusedRows(group, 'needsPrice')
    if (newProduct) await addLocalProductIn(add, actor, { productId, name, baseUnit, packLevels })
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
    return rows.map(({ row }) => ({ row, outcome: 'imported', problem: null, detail: null, productId, newProduct }))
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

const refusedRows = ({ rows }: ImportGroup, problem: OutcomeProblem, detail: string | null = null): ImportOutcome[] =>
  rows.map(({ row }) => refusedRow(row, problem, detail))

/** For each pack the first price that is given for it. */
const firstPrices = (rows: readonly GroupRow[]): LevelPrice[] => {
  const prices = new Map<string, number>()
  for (const { packLevel, read } of rows) {
    if (packLevel !== null && read.price !== null && !prices.has(packLevel)) prices.set(packLevel, read.price)
  }
  return [...prices].map(([packLevel, price]) => ({ packLevel, price }))
}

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
