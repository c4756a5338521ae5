import { openPc, type PharmacyPc } from '@corvessa/testing'
import { beforeEach, expect, test } from 'vitest'
import { checkContribution } from './contribution-pages.ts'

const at = (nth: number) => `09007199254740992|another pharmacy|${String(nth).padStart(12, '0')}`
const levels = [{ name: 'strip', baseUnits: 10 }]
const attributes = { medicineClass: null, taxCategory: null, controlled: false, precursor: false }
const facts = { name: 'Zinc', strength: null, form: null, baseUnit: 'tablet', packLevels: levels, ...attributes }

let pc: PharmacyPc
let product: (nth: number, change?: object) => object

beforeEach(async () => {
  pc = await openPc()
  const { businessId } = pc.core.device
  product = (nth, change) => ({
    kind: 'localProduct',
    at: at(nth),
    productId: `product ${nth}`,
    businessId,
    ...facts,
    ...change,
  })
  return () => pc.close()
})

const page = (after: number, items: object[], { epoch = 'first', since = 1000 } = {}) => ({
  after,
  items,
  text: JSON.stringify({ after, epoch, items }),
  epoch,
  since,
})

const products = async () =>
  (await pc.db.selectFrom('products').select('id').orderBy('id').execute()).map(row => row.id)

test('pages are taken as they follow, and what they told is there again after a rebuild', async () => {
  const { contributionPages, rebuildProjections } = pc.core
  const take = (after: number, count: number) =>
    contributionPages.take(
      page(
        after,
        Array.from({ length: count }, (_, place) => product(after + place + 1)),
      ),
    )
  expect([await take(0, 3), await take(2, 4), await take(7, 1), await take(0, 6)]).toEqual([3, 6, 6, 6])
  expect(await contributionPages.held()).toEqual({ held: 6, epoch: 'first', since: 1000, last: at(6) })
  expect(JSON.parse((await contributionPages.page(3)) ?? '').after).toBe(2)
  expect(await contributionPages.page(6)).toBeNull()

  const held = await products()
  expect(held).toHaveLength(6)
  await rebuildProjections()
  expect(await products()).toEqual(held)
})

test('a later numbering begins again, even with a page that cannot be taken yet', async () => {
  const { contributionPages } = pc.core
  await contributionPages.take(page(0, [product(1), product(2)]))
  expect(await contributionPages.take(page(0, [product(3)], { epoch: 'other', since: 1000 }))).toBe(2)
  expect(await contributionPages.take(page(1, [product(3)], { epoch: 'later', since: 2000 }))).toBe(0)
  expect(await contributionPages.held()).toEqual({ held: 0, epoch: 'later', since: 2000, last: null })
  expect(await contributionPages.page(0)).toBeNull()
  expect(await contributionPages.take(page(0, [product(1)], { epoch: 'later', since: 2000 }))).toBe(1)
  expect(await products()).toEqual(['product 1', 'product 2'])
})

test('an item that is none of ours or makes no sense is passed over', async () => {
  const items = [
    product(1, { businessId: 'another' }),
    product(2, { packLevels: [] }),
    { kind: 'unheard of' },
    product(4),
  ]
  expect(await pc.core.contributionPages.take(page(0, items))).toBe(4)
  expect(await products()).toEqual(['product 4'])
})

test("this PC's own log contributes the same product that a page tells", async () => {
  const { businessId } = pc.core.device
  const added = { productId: 'own', businessId, ...facts }
  await pc.write((_, add) => add('localProductAdded', added))
  const [own] = await pc.core.contributionPages.ofLog()
  expect(checkContribution(own)).toEqual(own)
  await pc.core.contributionPages.take(page(0, [own ?? {}]))
  expect(await products()).toEqual(['own'])
})

const barcode = {
  kind: 'barcode',
  at: at(1),
  productId: 'p',
  packLevel: 'box',
  gtin: '06031000000015',
  supersedes: null,
}

test.each([
  ['a barcode', barcode, barcode],
  ['a size of nothing is left out', { ...barcode, baseUnits: 0 }, barcode],
  ['13 digits', { ...barcode, gtin: '6031000000015' }, null],
  ['a collection in no time', { ...barcode, collectedAt: 0 }, null],
  ['a position of another form', { ...barcode, at: '1|a|1' }, null],
  ['a control character', { ...barcode, packLevel: 'b\0x' }, null],
  ['a class without text', { kind: 'suggestedClass', at: at(1), productId: 'p', medicineClass: null }, null],
  [
    'a field that attributes have not',
    { kind: 'attributes', at: at(1), productId: 'p', controlled: true, x: 1 },
    { kind: 'attributes', at: at(1), productId: 'p', controlled: true },
  ],
  ['a list', [barcode], null],
])('an item of a page: %s', (_what, item, contribution) => {
  expect(checkContribution(item)).toEqual(contribution)
})
