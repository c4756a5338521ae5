import { ghanaCatalogueFixture } from '@corvessa/country-pack-ghana'
import { exchange, gtinOf, openStaffedPcs, type StaffedPc } from '@corvessa/testing'
import { beforeEach, expect, test } from 'vitest'

let pc: StaffedPc
let core: StaffedPc['core']

beforeEach(async () => {
  ;[pc] = await openStaffedPcs('a')
  core = pc.core
  await core.loadMasterCatalogue(ghanaCatalogueFixture)
  return () => pc.close()
})

const [listed] = ghanaCatalogueFixture.products.map(({ productId }) => productId) as [string]
const strip = { name: 'strip', baseUnits: 10 }

const add = (product: object = {}) =>
  core.execute({ type: 'addLocalProduct', name: 'Gauze', baseUnit: 'piece', packLevels: [strip], ...product })

test('a product that its form sends again is added once', async () => {
  const productId = 'form'
  const said = { productId, strength: ' 10 cm ', form: 'rolls', kind: 'medicalDevice', taxCategory: 'standard' }
  expect(await add(said)).toEqual({ productId })
  // Later changes to the product don't make it another one.
  await core.execute({ type: 'addPackLevel', productId, packLevel: { name: 'box', baseUnits: 50 } })
  await core.execute({ type: 'setRegulatoryAttributes', productId, taxCategory: null })
  expect(await add(said)).toEqual({ productId })
  await expect(add({ ...said, strength: '5 cm' })).rejects.toThrow(
    'That is on record already, with something else in it.',
  )
  expect(await core.query({ type: 'products', text: 'gauze' })).toMatchObject({
    rows: [{ strength: '10 cm' }],
    total: 1,
  })
})

test('a product is added under standard words, so that it is found however it is spelled', async () => {
  const packLevels = [
    { name: ' Boxes', baseUnits: 100 },
    { name: 'STRIPS', baseUnits: 10 },
  ]
  const { productId } = await add({ name: ' Zinc ', strength: ' ', form: 'Caps', baseUnit: ' Tablets', packLevels })
  expect(await core.query({ type: 'product', productId })).toEqual({
    productId,
    source: 'local',
    name: 'Zinc',
    strength: null,
    form: 'capsule',
    baseUnit: 'tablet',
    packLevels: [
      { name: 'box', baseUnits: 100 },
      { name: 'strip', baseUnits: 10 },
    ],
    medicineClass: null,
    controlled: false,
    precursor: false,
    taxCategory: null,
    kind: null,
    stockItem: null,
    tile: 'auto',
    reorderLevel: null,
  })
})

test.each([
  [{ name: ' ' }, 'A Product needs a name.'],
  [{ baseUnit: ' ' }, 'A Product needs a Base Unit.'],
  [{ packLevels: [] }, 'A Product needs at least one Pack Level.'],
  [{ packLevels: [strip, { name: 'Strips', baseUnits: 12 }] }, 'Pack Level "strip" is listed twice.'],
  [
    { packLevels: [{ name: 'strip', baseUnits: 0 }] },
    'Pack Level "strip" must hold a whole number of Base Units above zero.',
  ],
  [{ packLevels: [{ name: 'strip', baseUnits: 6_034_000_123_456 }] }, 'Pack Level "strip" holds more than a pack can'],
  [{ medicineClass: 'D' }, 'There is no Medicine Class "D".'],
  [{ controlled: 'yes' }, '"controlled" is yes or no.'],
  [{ kind: 'toy' }, 'There is no Kind "toy".'],
  [{ kind: 'cosmetic', medicineClass: 'B' }, 'This kind of Product takes no Medicine Class, Controlled or Precursor.'],
])('a product with %j is refused', async (product, sentence) => {
  await expect(add(product)).rejects.toThrow(sentence)
})

test("what rules go by is set on the business's own products, and only suggested for the catalogue's", async () => {
  const { productId } = await add({ medicineClass: 'A' })
  const set = (productId: string, attributes: object) =>
    core.execute({ type: 'setRegulatoryAttributes', productId, ...attributes })
  const suggest = (productId: string, medicineClass: string) =>
    core.execute({ type: 'suggestMedicineClass', productId, medicineClass })

  await set(productId, { medicineClass: null, controlled: true })
  await set(productId, {})
  expect(await core.query({ type: 'product', productId })).toMatchObject({ medicineClass: null, controlled: true })
  const changes = (await core.query({ type: 'entries' })).filter(({ type }) => type === 'regulatoryAttributesSet')
  expect(changes.map(({ payload }) => payload)).toMatchObject([{ medicineClass: null, controlled: true }])

  await expect(set(listed, { controlled: true })).rejects.toThrow("Master Catalogue Product can't be changed here.")
  await expect(suggest(productId, 'B')).rejects.toThrow("A Local Product's Medicine Class is set, not suggested.")
  await expect(suggest(listed, '')).rejects.toThrow('There is no Medicine Class "".')
  const { medicineClass } = await core.query({ type: 'product', productId: listed })
  expect(await suggest(listed, medicineClass!)).toEqual({ suggested: false })
  expect(await suggest(listed, 'A')).toEqual({ suggested: true })
  expect(await suggest(listed, 'A')).toEqual({ suggested: false })
})

test('a pack is added under a name that the product lacks in every spelling', async () => {
  const addLevel = (packLevel: object, productId = listed) =>
    core.execute({ type: 'addPackLevel', productId, packLevel: { name: 'Carton', baseUnits: 1000, ...packLevel } })
  await addLevel({ name: ' Carton ' })
  const { packLevels } = await core.query({ type: 'product', productId: listed })
  expect(packLevels.at(-1)).toEqual({ name: 'Carton', baseUnits: 1000 })
  await expect(addLevel({ name: 'cartons' })).rejects.toThrow('The Product has a Pack Level "cartons" already.')
  await expect(addLevel({ name: 'Boxes' })).rejects.toThrow('The Product has a Pack Level "Boxes" already.')
  await expect(addLevel({ name: 'x'.repeat(101) })).rejects.toThrow('A Pack Level needs a name of at most 100')
  await expect(addLevel({ name: 'Case', baseUnits: 1.5 })).rejects.toThrow('Pack Level "Case" must hold a whole number')
  await expect(addLevel({}, 'nothing')).rejects.toThrow('No Product nothing.')
})

test('a barcode is linked once, and again when its pack holds another number', async () => {
  const { productId } = await add()
  const gtin = gtinOf(5)
  const link = (packLevel: string, code = gtin, product = productId) =>
    core.execute({ type: 'linkBarcode', productId: product, packLevel, gtin: code })
  const links = async () =>
    (await core.query({ type: 'entries' })).filter(({ type }) => type === 'barcodeLinked').map(({ payload }) => payload)

  expect(await link('Strips', ` ${gtin} `)).toEqual({ linked: true })
  expect(await link('strip')).toEqual({ linked: false })
  expect(await links()).toMatchObject([{ packLevel: 'strip', gtin: `0${gtin}`, supersedes: null, baseUnits: 10 }])
  await expect(link('tray')).rejects.toThrow('The Product has no Pack Level "tray".')
  await expect(link('strip', '123')).rejects.toThrow("A Barcode is a pack's GTIN: 8, 12, 13 or 14 digits.")

  const printed = '06031000000015'
  expect(await link('strip', printed, listed)).toEqual({ linked: false })
  for (const other of [link('box', printed, listed), link('strip', printed)]) {
    await expect(other).rejects.toThrow('The Master Catalogue has this Barcode for another pack.')
  }
})

test('a pack that a broken PC named with half a character is linked like any other', async () => {
  const packLevel = { name: 'tin \ud83d', baseUnits: 100 }
  await pc.write((_, add) => add('packLevelAdded', { productId: listed, packLevel, by: 'x' }))
  const link = { type: 'linkBarcode', productId: listed, packLevel: packLevel.name, gtin: gtinOf(5) } as const
  expect([await core.execute(link), await core.execute(link)]).toEqual([{ linked: true }, { linked: false }])
})

test('a barcode linked wrongly on PCs apart, whose clocks run ahead, is put right in one go', async () => {
  const [near, ...far] = await openStaffedPcs('a', 'b', 'c')
  const gtin = gtinOf(5)
  const link = { type: 'linkBarcode', packLevel: 'strip', gtin } as const
  for (const [hours, { core, clock }] of far.entries()) {
    await core.loadMasterCatalogue(ghanaCatalogueFixture)
    clock.now += (2 + hours) * 3_600_000
    await core.execute({ ...link, productId: listed })
  }
  await exchange(near, ...far)
  const gauze = { name: 'Gauze', baseUnit: 'piece', packLevels: [strip] }
  const { productId } = await near.core.execute({ type: 'addLocalProduct', ...gauze })
  expect(await near.core.execute({ ...link, productId })).toEqual({ linked: true })
  expect(await near.core.query({ type: 'productByBarcode', gtin })).toMatchObject({ product: { productId } })
  for (const { close } of [near, ...far]) await close()
})

test('only who edits stock items changes what is known of products', async () => {
  await pc.signIn('seller')
  await expect(add()).rejects.toThrow("You don't have permission to do that.")
  const productId = listed
  const commands = [
    core.execute({ type: 'setRegulatoryAttributes', productId }),
    core.execute({ type: 'linkBarcode', productId, packLevel: 'strip', gtin: gtinOf(5) }),
    core.execute({ type: 'addPackLevel', productId, packLevel: { name: 'Case', baseUnits: 9 } }),
    core.execute({ type: 'suggestMedicineClass', productId, medicineClass: 'A' }),
  ]
  for (const command of commands) await expect(command).rejects.toThrow("You don't have permission to do that.")
})
