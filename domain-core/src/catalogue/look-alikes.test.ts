import { ghanaCatalogueFixture } from '@corvessa/country-pack-ghana'
import { openPc, type PharmacyPc } from '@corvessa/testing'
import { beforeAll, expect, test } from 'vitest'

let pc: PharmacyPc

beforeAll(async () => {
  pc = await openPc()
  const made = (name: string, productId: string) => ({
    ...ghanaCatalogueFixture.products[0]!,
    name,
    productId,
    barcodes: [],
  })
  const products = [made('Vitamin B6', 'b6'), made('Cofrel', 'c2'), made('Cofrel', 'c1'), made('Cofrell', 'c3')]
  await pc.core.loadMasterCatalogue({ version: 'test', products: [...ghanaCatalogueFixture.products, ...products] })
  return () => pc.close()
})

const tablet = { strength: '500mg', form: 'tablet', baseUnit: 'tablet' }

test.each([
  ['a letter too many', { ...tablet, name: 'Paracetamoll' }, ['Paracetamol']],
  [
    'another spelling of form and strength',
    { name: 'paracetamol', strength: '0.5 g', form: 'Tabs', baseUnit: 'TAB' },
    ['Paracetamol'],
  ],
  ['another strength', { ...tablet, name: 'Paracetamol', strength: '250mg' }, []],
  ['another number in the name', { ...tablet, name: 'Vitamin B12' }, []],
  ['the most alike first, then by name and id', { ...tablet, name: 'Cofrel' }, ['c1', 'c2', 'c3']],
  ['nothing but numbers, units and forms', { ...tablet, name: '500 mg tabs' }, []],
  ['a word of two letters', { ...tablet, name: 'Pa' }, []],
])('looks alike: %s', async (_what, typed, products) => {
  const matches = await pc.core.query({ type: 'lookAlikeProducts', ...typed })
  expect(matches.map(({ productId, name }) => (productId.length === 2 ? productId : name))).toEqual(products)
})

test('forms, units and packs are offered by how often they are used, with what the business added', async () => {
  const packLevels = [{ name: 'Sachets', baseUnits: 1 }]
  const facts = { name: 'Zinc', strength: null, form: 'Elixir', baseUnit: 'sachet', packLevels }
  await pc.write((_, add) =>
    add('localProductAdded', { ...facts, productId: 'x', businessId: pc.core.device.businessId }),
  )
  const { forms, baseUnits, packLevels: packs } = await pc.core.query({ type: 'productWords' })
  expect(forms.slice(0, 2)).toEqual(['tablet', 'capsule'])
  expect(forms).toContain('elixir')
  expect(baseUnits).toContain('sachet')
  expect(packs.slice(0, 2)).toEqual(['strip', 'box'])
})
