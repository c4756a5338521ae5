/*
 * Lists prices that wait for a look, and marks them as reviewed one by one or for the loaded rows
 * together. The filter feeds the paged query, and both kinds of button end in `markReviewed`,
 * which sends what was on the screen and words the result by how many the records accepted. The
 * deeds tie the buttons, the busy state and the list together.
 */
import { PRICE_REVIEW_SORTS } from '@corvessa/domain-core/rules'
import { t } from '../../../../shared/texts/index.ts'
import { type RowOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { TIME_ZONE } from '../../../kit/formats/country.ts'
import { formatCount, formatDayAt, formatTime } from '../../../kit/formats/days.ts'
import { nameAndStrength } from '../../../kit/formats/labels.ts'
import { formatLocalMoney } from '../../../kit/formats/money.ts'
import { refuseForm } from '../../../kit/inputs/sending.ts'
import { marks } from '../../../kit/keys/marks.ts'
import { FilterSort } from '../../../kit/lists/filters.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePagedList } from '../../../kit/lists/paged-list.ts'
import { Table } from '../../../kit/lists/table.tsx'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import type { ScreenProps } from '../../screen-props.ts'
import { DecisionButton, DecisionsPlace, useDecisions } from '../decisions.tsx'

const PRICES_PAGE = 25

type PriceToReview = RowOf<'pricesToReview'>

/** Prices that a manager has to look over, since they were set during a sale, or differently on two PCs. */
export const PricesToReviewScreen = ({ onChanged }: ScreenProps) => {
  const filter = useListFilter('prices', { keeps: { sort: PRICE_REVIEW_SORTS } })
  // A stock item can have a price for each pack level, so the id alone would not tell rows apart:
  // strip and box of one item are two rows.
  const list = usePagedList(
    filter.asked,
    question => writerClient.query({ type: 'pricesToReview', ...question }),
    ({ stockItemId, packLevel }) => `${stockItemId} ${packLevel}`,
    PRICES_PAGE,
  )
  const deeds = useDecisions(list, onChanged)

  // Takes a list, so that a row's button passes one price and the button below the table passes
  // `list.rows`. That holds the loaded rows only: with 30 prices waiting and 25 of them loaded, it
  // sends 25.
  const markReviewed = (prices: readonly PriceToReview[]) =>
    deeds.run(async () => {
      // `state` goes along with the two parts of the key, so that the command can tell the price
      // that was seen from one set since.
      const seen = prices.map(({ stockItemId, packLevel, state }) => ({ stockItemId, packLevel, state }))
      const { reviewed } = await writerClient.execute({ type: 'markPricesReviewed', seen })
      // Zero means that none of the prices sent was still as shown. `refuseForm` has to leave the
      // function here, or the next line would report zero prices as reviewed. If 2 of 3 are
      // accepted, it counts as done, and the text says 2.
      if (reviewed === 0) refuseForm(t('prices.changedSince'))
      return reviewed === 1 ? t('prices.reviewed') : t('prices.reviewedMany', { count: formatCount(reviewed) })
    })

  return (
    <DecisionsPlace deeds={deeds} title={t('prices.title')} intro={t('prices.intro')}>
      <ListToolbar
        label={t('prices.title')}
        filter={filter}
        searchLabel={t('prices.search')}
        searchPlaceholder={t('prices.searchPlaceholder')}
        autoFocus
        order={<FilterSort filter={filter} of="sort" words="prices.sort" />}
      />
      <Table
        label={t('prices.title')}
        caption={t('prices.caption', { count: formatCount(list.total) })}
        list={list}
        filter={filter}
        empty={{ icon: 'check', text: t('prices.none') }}
        columns={[
          { title: t('prices.col.product'), cell: nameAndStrength, wraps: true },
          { title: t('prices.col.price'), cell: price => <PriceGiven price={price} />, wraps: true },
          {
            title: t('prices.col.by'),
            // The name can be missing, and the cell then says so instead of staying empty.
            cell: ({ pricedByName }) => pricedByName ?? t('prices.unknownPerson'),
            wraps: true,
          },
          {
            title: t('prices.col.when'),
            // Day and time are both worked out in the pharmacy's `TIME_ZONE`, so they belong
            // together whatever zone the PC is set to.
            cell: ({ at }) => [formatDayAt(at, TIME_ZONE), formatTime(at, TIME_ZONE)].join(t('list.separator')),
          },
          {
            title: t('prices.col.actions'),
            unseen: true,
            end: true,
            cell: price => (
              <DecisionButton
                text={t('prices.okay')}
                says={t('prices.okayFor', { name: nameAndStrength(price), packLevel: price.packLevel })}
                deeds={deeds}
                onPress={() => markReviewed([price])}
              />
            ),
          },
        ]}
      />
      {list.rows.length > 1 && (
        <p {...marks({ decidesRows: true })}>
          <button type="button" className="button" aria-disabled={deeds.busy} onClick={() => markReviewed(list.rows)}>
            {t('prices.okayAll')}
          </button>
        </p>
      )}
    </DecisionsPlace>
  )
}

/**
 * Puts the price in force first and the differing ones after it. A price of 1250 for a strip with
 * 1300 in `others` shows both; with `others` empty, the second part is left out.
 */
const PriceGiven = ({ price: { price, packLevel, others } }: { price: PriceToReview }) => (
  <>
    {formatLocalMoney(price)} {packLevel}
    {others.length > 0 && (
      <span className="also">
        {t('prices.others', { prices: others.map(formatLocalMoney).join(t('list.separator')) })}
      </span>
    )}
  </>
)
