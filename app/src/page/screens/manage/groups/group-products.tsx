import { PRODUCT_GROUP_PRODUCT_FILTERS, PRODUCT_SORTS } from '@corvessa/domain-core/rules'
import { useLayoutEffect, useRef, useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { type RowOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { nameAndStrength } from '../../../kit/formats/labels.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { ErrorLine } from '../../../kit/inputs/notice.tsx'
import { FilterChips, FilterSort } from '../../../kit/lists/filters.tsx'
import { useGrowingList } from '../../../kit/lists/growing-list.ts'
import { List } from '../../../kit/lists/list.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import { ProductTags } from '../../../words/product-tags.tsx'
import type { Groups, ProductGroup } from './use-groups.ts'

const GROUP_MEMBERS_PAGE = 40

type GroupProduct = RowOf<'productGroupProducts'>

interface GroupProductsProps {
  group: ProductGroup
  groups: Groups
  problem: string | null
  onProblem: (problem: null) => void
  onRefused: (error: unknown) => void
}

/** The products of a group, or all others. One press puts a product in or takes it out. */
export const GroupProducts = ({ group, groups, problem, onProblem, onRefused }: GroupProductsProps) => {
  const { groupId } = group
  const filter = useListFilter('groups.members', {
    narrows: { filter: PRODUCT_GROUP_PRODUCT_FILTERS },
    keeps: { sort: PRODUCT_SORTS },
  })
  const list = useGrowingList(
    { groupId, ...filter.asked },
    question => writerClient.query({ type: 'productGroupProducts', ...question }),
    product => product.productId,
    GROUP_MEMBERS_PAGE,
  )
  const [saving, setSaving] = useState<ReadonlySet<string>>(new Set())
  const label = t('groups.members', { name: group.name })
  /** The product that was taken out last, until its row has gone, and the row after it. */
  const takenOut = useRef<{ productId: string; next: Element | null } | null>(null)

  // When the button pressed by keyboard has gone, the focus goes to that of the next product.
  useLayoutEffect(() => {
    const taken = takenOut.current
    if (!taken || list.rows.some(({ productId }) => productId === taken.productId)) return
    takenOut.current = null
    if (document.activeElement === document.body) taken.next?.querySelector('button')?.focus()
  }, [list.rows])

  const toggle = async ({ productId, member }: GroupProduct, button: Element) => {
    if (saving.has(productId)) return
    setSaving(now => new Set(now).add(productId))
    onProblem(null)
    const goes = member && filter.values.filter === 'members'
    const row = button.closest('.row')
    if (goes) takenOut.current = { productId, next: row?.nextElementSibling ?? row?.previousElementSibling ?? null }
    try {
      const change = { groupId, productId, member: !member }
      await groups.write(() => writerClient.execute({ type: 'setProductGroupMember', ...change }))
      if (goes) list.drop(productId)
      list.refresh()
    } catch (error) {
      takenOut.current = null
      onRefused(error)
    }
    setSaving(now => new Set([...now].filter(id => id !== productId)))
  }

  return (
    <section className="groups-products" aria-label={label}>
      <ErrorLine>{problem}</ErrorLine>
      <ListToolbar
        label={label}
        filter={filter}
        searchLabel={t('groups.members.find')}
        searchPlaceholder={t('products.findPlaceholder')}
        order={<FilterSort filter={filter} of="sort" words="products.sort" />}
      >
        <FilterChips filter={filter} of="filter" label="groups.members.filter" />
      </ListToolbar>
      <List
        label={label}
        className="groups-members"
        list={list}
        filter={{ ...filter, filtered: filter.text.trim() !== '' }}
        empty={{ icon: 'grid', text: t('groups.members.none') }}
      >
        {product => (
          <>
            <span className="two-lines">
              <b>{nameAndStrength(product)}</b>
              <span className="groups-tags">
                <ProductTags product={product} />
                {!product.stockItem && <span className="tag">{t('search.notStocked')}</span>}
              </span>
            </span>
            <MemberButton
              product={product}
              group={group.name}
              saving={saving.has(product.productId)}
              onPress={button => void toggle(product, button)}
            />
          </>
        )}
      </List>
    </section>
  )
}

interface MemberButtonProps {
  product: GroupProduct
  group: string
  saving: boolean
  onPress: (button: Element) => void
}

const MemberButton = ({ product, group, saving, onPress }: MemberButtonProps) => {
  const { member } = product
  const text = t(member ? 'groups.member.in' : 'groups.member.out')
  const says = t(member ? 'groups.member.removeLabel' : 'groups.member.addLabel', {
    name: nameAndStrength(product),
    group,
  })
  return (
    <button
      type="button"
      className="button"
      aria-pressed={member}
      aria-label={`${says}: ${text}`}
      aria-disabled={saving}
      onClick={event => onPress(event.currentTarget)}
    >
      <Icon name={member ? 'check' : 'plus'} />
      {text}
    </button>
  )
}
