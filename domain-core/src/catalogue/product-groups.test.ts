import { ghanaCatalogueFixture } from '@corvessa/country-pack-ghana'
import { exchange, openStaffedPcs, type StaffedPc } from '@corvessa/testing'
import { expect, test } from 'vitest'

const open = async <const Names extends readonly string[]>(...names: Names) => {
  const pcs = await openStaffedPcs(...names)
  for (const pc of pcs) await pc.core.loadMasterCatalogue(ghanaCatalogueFixture)
  return pcs
}

const groupsOn = async ({ core }: StaffedPc) =>
  (await core.query({ type: 'productGroups' })).map(({ name, products }) => `${name} ${products}`)
const add = async ({ core }: StaffedPc, name: string) => (await core.execute({ type: 'addProductGroup', name })).groupId
const rename = ({ core }: StaffedPc, groupId: string, name: string) =>
  core.execute({ type: 'renameProductGroup', groupId, name })
const setMember = ({ core }: StaffedPc, groupId: string, productId: string, member: boolean) =>
  core.execute({ type: 'setProductGroupMember', groupId, productId, member })

const FEVER = 'starter:painFever'
const STARTERS = ['Pain & fever 4', 'Antibiotics 8', 'Malaria 2', 'Chronic 7', 'Stomach 5', 'Cough & cold 4']

test('groups stand from the start, and are named, deleted and put in order', async () => {
  const [pc] = await open('a')
  expect(await groupsOn(pc)).toEqual(STARTERS)
  const babies = await add(pc, `  ${'Babies'.padEnd(24, '!')} `)
  await rename(pc, babies, 'Babies')
  await rename(pc, 'starter:chronic', 'chronic')
  for (const [name, code] of [
    ['  ', 'invalidProductGroup'],
    ['x'.repeat(25), 'invalidProductGroup'],
    ['babies', 'productGroupNameTaken'],
    ['CHRONIC', 'productGroupNameTaken'],
  ] as const) {
    await expect(add(pc, name), name).rejects.toMatchObject({ code })
  }

  const ids = (await pc.core.query({ type: 'productGroups' })).map(({ groupId }) => groupId)
  const reorder = (groupIds: string[]) => pc.core.execute({ type: 'reorderProductGroups', groupIds })
  for (const wrong of [ids.slice(1), [...ids.slice(1), ids[1]!], [...ids.slice(1), 'none']]) {
    await expect(reorder(wrong)).rejects.toMatchObject({ code: 'productGroupsChanged' })
  }
  await reorder(ids.toReversed())
  pc.clock.now += 60_000
  await add(pc, 'Skin')
  pc.clock.now += 60_000
  await add(pc, 'Eyes')
  await pc.core.execute({ type: 'deleteProductGroup', groupId: 'starter:malaria' })
  await expect(rename(pc, 'starter:malaria', 'Fever')).rejects.toMatchObject({ code: 'unknownProductGroup' })
  const names = await groupsOn(pc)
  expect(names.slice(0, 2)).toEqual(['Babies 0', 'Cough & cold 4'])
  expect(names.slice(-2)).toEqual(['Skin 0', 'Eyes 0'])
  expect(names).toHaveLength(8)
  await pc.close()
})

test('a product is taken out of a group for good, also when a merge or the Master Catalogue had put it in', async () => {
  const [pc] = await open('a')
  const { core } = pc
  const packLevels = [{ name: 'strip', baseUnits: 10 }]
  const facts = { name: 'Paracetamol', strength: '500mg', form: 'tablet', baseUnit: 'tablet', packLevels }
  const { productId: local } = await core.execute({ type: 'addLocalProduct', ...facts })
  const prices = [{ packLevel: 'strip', price: 500 }]
  const { stockItemId } = await core.execute({ type: 'addStockItem', productId: local, prices })
  const shelf = await add(pc, 'Shelf')
  await setMember(pc, shelf, local, true)
  await setMember(pc, FEVER, local, true)
  const { rows } = await core.query({ type: 'productMerges' })
  const { productId } = rows[0]!.product
  const tiles = async (groupId: string) =>
    (await core.query({ type: 'productGroupTiles', groupId })).rows.map(({ product }) => product.productId)
  const feverNow = async () => (await groupsOn(pc)).find(group => /fever/.test(group))
  // Until the two are merged, no tile, list or figure shows the twin in the Master Catalogue.
  expect(await tiles(FEVER)).not.toContain(productId)
  expect(await feverNow()).toBe('Pain & fever 4')
  for (const filter of ['members', 'all'] as const) {
    const asked = { type: 'productGroupProducts', groupId: FEVER, filter, text: 'paracetamol 500mg' } as const
    const { rows: shown, total } = await core.query(asked)
    expect([shown.map(product => product.productId), total]).toEqual([[local], 1])
  }

  await core.execute({ type: 'mergeProduct', stockItemId, productId })
  expect(await tiles(shelf)).toEqual([productId])
  expect((await tiles(FEVER))[0]).toBe(productId)
  expect((await groupsOn(pc)).filter(group => /Shelf|fever/.test(group))).toEqual(['Pain & fever 4', 'Shelf 1'])
  const entries = async () => (await core.query({ type: 'entries' })).length
  const before = await entries()
  await setMember(pc, shelf, productId, true)
  expect(await entries()).toBe(before)
  expect(await core.query({ type: 'productGroupsOf', productId })).toEqual([FEVER, shelf])

  for (const groupId of [shelf, FEVER]) {
    await setMember(pc, groupId, productId, false)
    expect(await tiles(groupId)).not.toContain(productId)
  }
  expect(await core.query({ type: 'productGroupsOf', productId })).toEqual([])
  await setMember(pc, FEVER, productId, true)
  expect(await tiles(FEVER)).toContain(productId)
  await pc.close()
})

test('what somebody changes is changed, though a PC with a fast clock had its say before', async () => {
  const [a, fast] = await open('a', 'b')
  const shelf = await add(a, 'Shelf')
  await exchange(a, fast)
  fast.clock.now += 86_400_000
  const { productId } = ghanaCatalogueFixture.products[0]!
  await rename(fast, shelf, 'Top shelf')
  await setMember(fast, shelf, productId, true)
  const ids = (await fast.core.query({ type: 'productGroups' })).map(({ groupId }) => groupId)
  await fast.core.execute({ type: 'reorderProductGroups', groupIds: ids.toReversed() })
  await exchange(a, fast)

  await rename(a, shelf, 'Counter')
  await setMember(a, shelf, productId, false)
  await a.core.execute({ type: 'reorderProductGroups', groupIds: ids })
  await exchange(a, fast)
  for (const pc of [a, fast]) expect((await groupsOn(pc)).at(-1)).toBe('Counter 0')

  // Of changes made on PCs apart the later by position stands, and no exception tells of it.
  await rename(a, shelf, 'Left')
  await rename(fast, shelf, 'Right')
  await exchange(a, fast)
  for (const pc of [a, fast]) {
    expect((await groupsOn(pc)).at(-1)).toBe('Right 0')
    expect(await pc.db.selectFrom('exceptions').select('kind').where('kind', '=', 'lostChange').execute()).toEqual([])
    await pc.close()
  }
})

test('a group is arranged from its own products, those stocked, or all, found by their words', async () => {
  const [pc] = await open('a')
  const { core } = pc
  const amoxicillin = (await core.query({ type: 'searchProducts', text: 'amox 500' }))[0]!
  const zinc = (await core.query({ type: 'searchProducts', text: 'paracetamol' }))[0]!
  for (const { productId, packLevels } of [amoxicillin, zinc]) {
    const prices = [{ packLevel: packLevels[0]!.name, price: 500 }]
    await core.execute({ type: 'addStockItem', productId, prices })
  }
  const products = async (more: object) => {
    const question = { type: 'productGroupProducts', groupId: 'starter:antibiotics', ...more } as const
    return (await core.query(question)).rows.map(({ name, member }) => `${name} ${member}`)
  }
  expect(await products({ filter: 'stocked' })).toEqual(['Amoxicillin true', 'Paracetamol false'])
  expect(await products({ filter: 'all', text: 'amox 500', sort: 'nameDescending' })).toEqual(['Amoxicillin true'])
  expect(await products({ text: 'paracetamol' })).toEqual([])
  const { rows } = await core.query({ type: 'productGroupTiles', groupId: 'starter:antibiotics', limit: 2 })
  expect(rows.map(({ product, sellableQuantity }) => [product.productId, sellableQuantity])).toEqual([
    [amoxicillin.productId, 0],
    [expect.any(String), null],
  ])
  await pc.close()
})
