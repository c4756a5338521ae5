import { exchange, type Happening, hearInEveryOrder, openPc, openStaffedPcs, type StaffedPc } from '@corvessa/testing'
import { describe, expect, test } from 'vitest'

const YEAR = 365 * 86_400_000
const productId = 'listed'

/** Both PCs take the catalogue's copy in which a box holds so many. */
const listBox = async (pcs: readonly StaffedPc[], baseUnits: number) => {
  const facts = { name: 'Zinc', strength: null, form: null, baseUnit: 'tablet', medicineClass: null, taxCategory: null }
  const packLevels = [{ name: 'box', baseUnits }]
  const products = [{ productId, ...facts, controlled: false, precursor: false, packLevels, barcodes: [] }]
  for (const { core } of pcs) {
    await core.loadMasterCatalogue({ version: `boxes of ${baseUnits}`, serial: baseUnits, products })
  }
}

const decides =
  (type: 'acceptPackLevels' | 'declinePackLevels') =>
  async (pcs: readonly StaffedPc[], { core }: StaffedPc, baseUnits: number) => {
    await listBox(pcs, baseUnits)
    const { stockItem } = await core.query({ type: 'product', productId })
    await core.execute({ type, stockItemId: stockItem!.stockItemId, levels: [{ name: 'box', baseUnits }] })
  }

const waiting = async ({ core }: StaffedPc) => (await core.query({ type: 'packLevelChanges' })).total

interface Changed {
  change: (pcs: readonly StaffedPc[], at: StaffedPc, to: number) => Promise<unknown>
  read: (pc: StaffedPc) => Promise<unknown>
  shows: unknown
}

test.each<[string, Changed]>([
  [
    "a pharmacist's registration",
    {
      change: (_, { core, people }, to) =>
        core.execute({ type: 'setPharmacistRegistration', ...people.seller, number: `PC ${to}` }),
      read: async ({ core }) =>
        (await core.query({ type: 'pharmacists' })).map(({ registration }) => registration.number),
      shows: ['PC 12'],
    },
  ],
  [
    "a PC's name",
    {
      change: (_, { core }, to) => core.execute({ type: 'namePc', deviceId: 'counter', name: `Till ${to}` }),
      read: async ({ core }) => (await core.pcNames(['counter'])).get('counter'),
      shows: 'Till 12',
    },
  ],
  ['packs that are taken over', { change: decides('acceptPackLevels'), read: waiting, shows: 0 }],
  ['packs that are kept', { change: decides('declinePackLevels'), read: waiting, shows: 0 }],
])('%s can be changed after a PC set it whose clock is a year ahead', async (_, { change, read, shows }) => {
  const pcs = await openStaffedPcs('a', 'b')
  const [ahead, pc] = pcs
  await listBox(pcs, 10)
  await pc.core.execute({ type: 'addStockItem', productId, prices: [{ packLevel: 'box', price: 500 }] })
  await exchange(...pcs)
  ahead.clock.now += YEAR
  await change(pcs, ahead, 11)
  await exchange(...pcs)
  await change(pcs, pc, 12)
  expect(await read(pc)).toEqual(shows)
  await exchange(...pcs)
  expect(await read(ahead)).toEqual(shows)
})

describe('of changes heard of in any order', () => {
  const sets = (number: string, ...replaces: string[]): Happening['does'] => ({
    type: 'pharmacistRegistrationSet',
    version: 1,
    payload: { staffMemberId: 's', number, expiry: null, replaces },
  })

  test.each<[string, string, Happening[]]>([
    [
      'what nothing replaced stands, the latest by position',
      'third',
      [
        { pc: 'a', at: 500, does: sets('first') },
        { pc: 'b', at: 5, does: sets('second', 'a-1') },
        { pc: 'c', at: 6, does: sets('third') },
      ],
    ],
    [
      'one replaces all that its maker held, and the earlier ones of its PC',
      'last',
      [
        { pc: 'a', at: 500, does: sets('first') },
        { pc: 'a', at: 501, does: sets('second') },
        { pc: 'b', at: 400, does: sets('third') },
        { pc: 'c', at: 5, does: sets('fourth', 'a-2', 'b-1') },
        { pc: 'c', at: 5, does: sets('last') },
      ],
    ],
    [
      'two that name each other count as made apart',
      'second',
      [
        { pc: 'a', at: 500, does: sets('first', 'b-1', 'never-made') },
        { pc: 'b', at: 600, does: sets('second', 'a-1') },
      ],
    ],
  ])('%s', async (_, stands, happenings) => {
    const listener = await openPc('listener')
    await hearInEveryOrder(listener, happenings, async order => {
      const rows = await listener.db.selectFrom('pharmacist_registrations').select('number').execute()
      expect(rows, order).toEqual([{ number: stands }])
    })
    await listener.close()
  })
})
