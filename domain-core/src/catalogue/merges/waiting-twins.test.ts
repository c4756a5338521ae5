import { chanceOf, makeCatalogue, openStaffedPcs } from '@corvessa/testing'
import { expect, test } from 'vitest'
import { hiddenTwins, hiddenTwinsAmong } from './waiting-twins.ts'

test('a search that asks for the twins of what it found hears the same as a list of all of them', async () => {
  const [pc] = await openStaffedPcs('a')
  const chance = chanceOf(2)
  const { products, ...copy } = makeCatalogue(500, chance)
  await pc.core.loadMasterCatalogue({ ...copy, products })
  for (const { name, strength, form, baseUnit, packLevels, barcodes } of chance.shuffled(products).slice(0, 30)) {
    // About half of the local products are twins by their barcode only.
    const shared =
      chance.below(2) === 0 ? { name: name.toUpperCase(), strength } : { name: 'Another name', strength: null }
    const levels = { packLevels: [...packLevels] }
    const { productId } = await pc.core.execute({ type: 'addLocalProduct', ...shared, form, baseUnit, ...levels })
    const { gtin, packLevel } = barcodes[0]!
    await pc.core.execute({ type: 'addStockItem', productId, prices: [{ packLevel, price: 5 }] })
    const link = { productId, packLevel, gtin: gtin.padStart(14, '0'), supersedes: null, by: 'ama' }
    await pc.write((_, add) => add('barcodeLinked', link))
  }
  const all = await hiddenTwins(pc.db, pc.core.device)
  expect(all.size).toBeGreaterThanOrEqual(30)
  const ids = products.map(({ productId }) => productId)
  expect(await hiddenTwinsAmong(pc.db, pc.core.device, ids)).toEqual(all)
  await pc.close()
})
