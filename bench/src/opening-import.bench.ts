/**
 * A shop's workbook of 20,000 rows becomes its opening stock, where the Master Catalogue lists 20,000 products: read,
 * matched and imported, while the page asks how far it is and somebody sells. How long a sale waits for its turn at most
 * stands beside the longest wait on a PC that does nothing else, and should stay below 100 ms.
 */
import { spawnSync } from 'node:child_process'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout } from 'node:timers/promises'
import {
  copyLog,
  copyWhenQuiet,
  IMPORT_SORTS,
  type OpeningImportAnswer,
  type OpeningImportRequestOf,
  type OpeningImportType,
  openOpeningImport,
  readWorkbook,
} from '@corvessa/app/testing'
import { chanceOf, makeCatalogue, openTill, sell, staffPcs, stockShelves } from '@corvessa/testing'
import writeExcelFile from 'write-excel-file/node'
import { measure, medianTime } from './measure.ts'
import { openPcOnDisk, PRODUCTS } from './shop.ts'
import { watchWaits } from './waits.ts'

const ROWS = Number(process.argv[2] ?? 20_000)
/** How often the page asks how far the import is. */
const POLL_MS = 300

const folder = await mkdtemp(path.join(tmpdir(), 'opening-import-bench-'))
const { pc, asOne, database } = await openPcOnDisk(path.join(folder, 'pharmacy.db'))
copyWhenQuiet(database)
await staffPcs(pc)
const chance = chanceOf(36)
const { products } = makeCatalogue(20_000, chance)
await pc.core.loadMasterCatalogue({ version: 'first', serial: 1, products })
await asOne(async () => void (await stockShelves(pc, PRODUCTS)))
const [goods] = await stockShelves(pc, ['Sold meanwhile'])
await openTill(pc)
copyLog(database) // all that was made up: nobody waits for that

/** Of each ten, three have their barcode, two are the pharmacy's own, and the others are found by their names. */
const titles = ['Item', 'Barcode', 'Pack', 'Unit', 'Qty', 'Expiry', 'Batch', 'Cost', 'Price']
const rows = Array.from({ length: ROWS }, (_, at) => {
  const { name, strength, form, packLevels, barcodes } = products[at % products.length]!
  const named = at % 10 < 2 ? `Garden chair of kind ${at}` : `${name} ${strength} ${form}s`
  const barcode = at % 10 > 6 ? barcodes[0]!.gtin : null
  return [named, barcode, packLevels[0]!.name, 'unit', at % 50, '03/2028', `B${at}`, 3.5, 5]
})
const file = path.join(folder, 'stock.xlsx')
await writeFile(file, await writeExcelFile([{ data: [titles, ...rows] }]).toBuffer())

let reading = 0
const imports = openOpeningImport({
  core: pc.core,
  ownRetirement: { check: () => {} },
  currency: 'GHS',
  readWorkbook: async (...asked) => {
    const began = performance.now()
    const workbook = await readWorkbook(...asked)
    reading = performance.now() - began
    return workbook
  },
  copyLog: () => copyLog(database),
  pickFile: async () => file,
})
const ask = async <Type extends OpeningImportType>(request: OpeningImportRequestOf<Type>) =>
  (await imports.requests.import({ kind: 'import', request: request as never })) as OpeningImportAnswer<Type>

/** In milliseconds: how long the work took, and the longest that a sale waited beside it. */
const whileSelling = async (work: () => Promise<unknown>) => {
  const longest = watchWaits(pc, async () => {
    pc.clock.now += 1000
    await sell(pc, [{ ...goods, quantity: 1 }])
  })
  const began = performance.now()
  await work()
  return { took: performance.now() - began, wait: await longest() }
}

const inBackground = async (type: 'chooseWorkbook' | 'runImport') => {
  await ask({ type })
  while (imports.busy()) {
    await setTimeout(POLL_MS)
    await ask({ type: 'importState' })
  }
}

const usual = await whileSelling(() => setTimeout(5_000))
const matching = await whileSelling(() => inBackground('chooseWorkbook'))

const looking = await whileSelling(async () => {
  for (const sort of IMPORT_SORTS) await ask({ type: 'importRows', sort })
})
for (;;) {
  const { rows: unsure } = await ask({ type: 'importRows', filter: 'toConfirm', limit: 200 })
  if (unsure.length === 0) break
  for (const { row, match } of unsure) {
    const likeliest = match.candidates.find(({ counted }) => !counted)!
    const choice = {
      kind: 'product',
      productId: likeliest.productId,
      packLevel: likeliest.packLevels[0]!.name,
    } as const
    await ask({ type: 'chooseForRow', row, choice })
  }
}

const importing = await whileSelling(() => inBackground('runImport'))
const { failure, counts } = await ask({ type: 'importState' })
if (failure !== null || counts.imported !== ROWS) throw new Error(`${failure}: ${counts.imported} rows were imported.`)

const flushing = await medianTime(200, () => sell(pc, [{ ...goods, quantity: 1 }]))
await imports.close()
await pc.close()
await rm(folder, { recursive: true })

const empty = await medianTime(5, async () => void spawnSync(process.execPath, ['--eval', '']))
measure('import-20000-rows-read', { value: reading, unit: 'ms', raw: empty })
measure('import-20000-rows-matched', { value: matching.took - reading, unit: 'ms', raw: empty })
/** The raw cost is that of as many sales. */
measure('import-20000-rows-imported', { value: importing.took, unit: 'ms', raw: flushing * ROWS })
measure('sale-beside-matching', { value: matching.wait, unit: 'ms', raw: usual.wait })
measure('sale-beside-sorting-rows', { value: looking.wait, unit: 'ms', raw: usual.wait })
measure('sale-beside-importing', { value: importing.wait, unit: 'ms', raw: usual.wait })
