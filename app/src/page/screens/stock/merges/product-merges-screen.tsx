import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { formatCount } from '../../../kit/formats/days.ts'
import { nameAndStrength } from '../../../kit/formats/labels.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePagedList } from '../../../kit/lists/paged-list.ts'
import { Table } from '../../../kit/lists/table.tsx'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import type { ScreenProps } from '../../screen-props.ts'
import { DecisionButton, DecisionsPlace, useDecisions } from '../decisions.tsx'
import { countedInText, keptLevelText, type ProductMerge, stockText } from './merge-texts.ts'

const MERGES_PAGE = 25

/**
 * The pharmacy's own products that the catalogue has by now. Each is merged with the catalogue's, or kept apart for good.
 */
export const ProductMergesScreen = ({ onChanged, onGoTo }: ScreenProps) => {
  const filter = useListFilter('merges')
  const list = usePagedList(
    filter.asked,
    question => writerClient.query({ type: 'productMerges', ...question }),
    ({ stockItemId, product }) => `${stockItemId} ${product.productId}`,
    MERGES_PAGE,
  )
  const deeds = useDecisions(list, onChanged)

  const decide = (type: 'mergeProduct' | 'declineProductMerge', { stockItemId, local, product }: ProductMerge) =>
    deeds.run(async () => {
      await writerClient.execute({ type, stockItemId, productId: product.productId })
      const name = nameAndStrength(local)
      return type === 'mergeProduct'
        ? t('merges.merged', { name })
        : t('merges.keptApart', { name, catalogue: nameAndStrength(product) })
    })

  return (
    <DecisionsPlace
      deeds={deeds}
      title={t('merges.title')}
      intro={t('merges.intro')}
      back={
        <button type="button" className="button" onClick={() => onGoTo('products')}>
          <Icon name="arrowLeft" />
          {t('merges.back')}
        </button>
      }
    >
      <ListToolbar
        label={t('merges.title')}
        filter={filter}
        searchLabel={t('merges.search')}
        searchPlaceholder={t('merges.searchPlaceholder')}
        autoFocus
      />
      <Table
        label={t('merges.title')}
        caption={t('merges.caption', { count: formatCount(list.total) })}
        list={list}
        filter={filter}
        empty={{ icon: 'check', text: t('merges.none') }}
        columns={[
          { title: t('merges.col.local'), cell: ({ local }) => <MergeSide side={local} />, wraps: true },
          {
            title: t('merges.col.catalogue'),
            cell: ({ product, via }) => (
              <>
                <MergeSide side={product} />
                <span className="also">
                  <Icon name={via === 'barcode' ? 'barcode' : 'check'} size={16} />
                  {t(via === 'barcode' ? 'merges.viaBarcode' : 'merges.viaProduct')}
                </span>
              </>
            ),
            wraps: true,
          },
          {
            title: t('merges.col.carries'),
            cell: merge => (
              <>
                {stockText(merge)}
                {merge.keptLevels.map(level => (
                  <span key={level.name} className="also">
                    {keptLevelText(level, merge.local.baseUnit)}
                  </span>
                ))}
              </>
            ),
            wraps: true,
          },
          {
            title: t('merges.col.actions'),
            unseen: true,
            cell: merge => {
              const names = { name: nameAndStrength(merge.local), catalogue: nameAndStrength(merge.product) }
              return (
                <div className="buttons">
                  <DecisionButton
                    text={t('merges.merge')}
                    says={t('merges.mergeFor', names)}
                    deeds={deeds}
                    onPress={() => decide('mergeProduct', merge)}
                  />
                  <DecisionButton
                    text={t('merges.keep')}
                    says={t('merges.keepFor', names)}
                    deeds={deeds}
                    onPress={() => decide('declineProductMerge', merge)}
                  />
                </div>
              )
            },
          },
        ]}
      />
    </DecisionsPlace>
  )
}

const MergeSide = ({ side }: { side: ProductMerge['local'] }) => (
  <>
    <b>{nameAndStrength(side)}</b>
    <span className="also">{countedInText(side)}</span>
  </>
)
