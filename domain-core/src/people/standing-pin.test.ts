import { type Happening, hearInEveryOrder, openPc } from '@corvessa/testing'
import { expect, test } from 'vitest'

const PERSON = { staffMemberId: 'esi' }

const adds = (pinHash: string) => ({
  type: 'staffMemberAdded',
  version: 1,
  payload: {
    ...PERSON,
    businessId: 'business',
    name: 'Esi',
    owner: true,
    pharmacyId: 'pharmacy',
    roleIds: [],
    pinHash,
    pinIsOneTime: false,
    by: null,
  },
})
const resets = (pinHash: string) => ({ type: 'pinReset', version: 1, payload: { ...PERSON, pinHash } })
const changes = (pinHash: string, ...replaces: string[]) => ({
  type: 'pinChanged',
  version: 1,
  payload: { ...PERSON, pinHash, replaces },
})
const hashesAnew = (replaces: string, pinHash: string) => ({
  type: 'pinRehashed',
  version: 1,
  payload: { ...PERSON, replaces, pinHash },
})

test.each<[string, string, Happening[]]>([
  [
    'a PIN set since counts over what someone was added with, whatever the clocks',
    'reset',
    [
      { pc: 'a', at: 30, does: adds('first') },
      { pc: 'b', at: 5, does: resets('reset') },
      { pc: 'c', at: 40, does: adds('second') },
    ],
  ],
  [
    'of two addings the earlier counts, and a PIN in another form is the same PIN',
    'first, newest',
    [
      { pc: 'a', at: 10, does: adds('first') },
      { pc: 'b', at: 5, does: hashesAnew('first', 'first, anew') },
      { pc: 'a', at: 12, does: hashesAnew('first', 'first, anew elsewhere') },
      { pc: 'b', at: 20, does: adds('second') },
      { pc: 'c', at: 4, does: hashesAnew('first, anew', 'first, newest') },
    ],
  ],
  [
    'another form of a PIN that was changed meanwhile brings it back nowhere',
    'changed',
    [
      { pc: 'a', at: 500, does: resets('reset') },
      { pc: 'b', at: 5, does: changes('changed', 'a-1') },
      { pc: 'c', at: 600, does: hashesAnew('reset', 'reset, anew') },
      { pc: 'c', at: 601, does: adds('first') },
    ],
  ],
])('%s', async (_, stands, happenings) => {
  const listener = await openPc('listener')
  await hearInEveryOrder(listener, happenings, async order => {
    expect(await listener.db.selectFrom('staff_members').select('pin_hash').execute(), order).toEqual([
      { pin_hash: stands },
    ])
  })
  await listener.close()
})
