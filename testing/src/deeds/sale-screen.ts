import type { Chance } from '../chance.ts'
import { type Deed, someOf } from '../deed.ts'
import type { PharmacyPc } from '../pharmacy-pc.ts'
import { byWhoeverIsThere } from './people.ts'
import { someProduct } from './products.ts'

const NAMES = ['Malaria', 'malaria', 'Babies', 'Top shelf']

/** How a pharmacy arranges its sale screen, and what customers asked for in vain. */
const deeds: Deed[] = [
  async (pc, chance) => {
    const { productId } = await someProduct(pc, chance)
    await pc.core.execute({
      type: 'setTilePlacement',
      productId,
      placement: chance.pick(['auto', 'pinned', 'pinned', 'hidden'] as const),
    })
  },
  async ({ core }, chance) => core.execute({ type: 'addProductGroup', name: chance.pick(NAMES) }),
  async (pc, chance) => {
    const groupId = await someGroup(pc, chance)
    await pc.core.execute({ type: 'renameProductGroup', groupId, name: `${chance.pick(NAMES)} ${chance.below(9)}` })
  },
  async (pc, chance) => {
    if (chance.below(3) > 0) return
    await pc.core.execute({ type: 'deleteProductGroup', groupId: await someGroup(pc, chance) })
  },
  async ({ core }, chance) => {
    const groups = await core.query({ type: 'productGroups' })
    await core.execute({
      type: 'reorderProductGroups',
      groupIds: chance.shuffled(groups).map(({ groupId }) => groupId),
    })
  },
  setMember,
  setMember,
  async (pc, chance) => {
    const { productId } = await someProduct(pc, chance)
    const word = chance.pick(['Vitamin  C', 'vitamin-c', 'Thermomètre'])
    const count = 1 + chance.below(3)
    await pc.core.execute({ type: 'recordAskedNotStocked', word, count, productId: chance.pick([null, productId]) })
  },
]

export const saleScreenDeeds: Deed[] = deeds.map(byWhoeverIsThere)

async function setMember(pc: PharmacyPc, chance: Chance) {
  const { productId } = await someProduct(pc, chance)
  const groupId = await someGroup(pc, chance)
  const holding = await pc.core.query({ type: 'productGroupsOf', productId })
  await pc.core.execute({ type: 'setProductGroupMember', groupId, productId, member: !holding.includes(groupId) })
}

const someGroup = async ({ core }: PharmacyPc, chance: Chance): Promise<string> =>
  someOf(chance, await core.query({ type: 'productGroups' }), { groupId: 'none' }).groupId
