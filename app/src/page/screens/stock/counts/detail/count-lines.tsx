import { COUNT_LINE_FILTERS, COUNT_LINE_SORTS } from '@corvessa/domain-core/rules'
import { t } from '../../../../../shared/texts/index.ts'
import { writerClient } from '../../../../kit/clients/writer-client.ts'
import { TIME_ZONE } from '../../../../kit/formats/country.ts'
import { formatTime } from '../../../../kit/formats/days.ts'
import { nameAndStrength } from '../../../../kit/formats/labels.ts'
import { FilterChips, FilterSort } from '../../../../kit/lists/filters.tsx'
import { useGrowingList } from '../../../../kit/lists/growing-list.ts'
import { useListFilter } from '../../../../kit/lists/list-filter.ts'
import { Table } from '../../../../kit/lists/table.tsx'
import { ListToolbar } from '../../../../kit/lists/toolbar.tsx'
import { baseUnitsText, partsText } from '../../counted-packs.ts'
import { type CountLine, dateAndTimeOf, type StockCount, someone } from '../count-words.tsx'
import type { ItemToCount } from '../counting/use-counting.ts'

interface CountLinesProps {
  count: StockCount
  /** Shows what was on record beside what was counted. */
  showsDifferences: boolean
  /** Whether it is known yet which lines an approval would leave out. */
  ready: boolean
  /** Why a line has to be counted again, by stock item. */
  reasons: ReadonlyMap<string, string>
  onCountAgain: (item: ItemToCount) => void
}

export const CountLines = ({ count, showsDifferences, ready, reasons, onCountAgain }: CountLinesProps) => {
  const { countId, status } = count
  const filter = useListFilter(null, {
    // People who may not see differences can't filter by them.
    narrows: { filter: COUNT_LINE_FILTERS.filter(value => showsDifferences || value === 'all') },
    keeps: { sort: COUNT_LINE_SORTS.filter(value => showsDifferences || value !== 'difference') },
  })
  const list = useGrowingList(
    { countId, ...filter.asked },
    question => writerClient.query({ type: 'stockCountLines', ...question }),
    line => line.stockItemId,
  )
  const approved = status === 'approved'

  const product = (line: CountLine) => {
    const name = nameAndStrength(line)
    const reason = reasons.get(line.stockItemId)
    return (
      <>
        {name}
        <span className="also">
          {t('counts.lines.at', { time: formatTime(line.countedAt, TIME_ZONE), name: someone(line.countedByName) })}
        </span>
        {showsDifferences && reason && <span className="also">{reason}</span>}
        {line.countedAgainAt !== null && (
          <span className="also">{t('counts.countedAgainOn', dateAndTimeOf(line.countedAgainAt))}</span>
        )}
        {approved && reason && (
          <button
            type="button"
            className="button counts-again"
            title={t('counts.countAgainLabel', { name })}
            onClick={() => onCountAgain(line)}
          >
            {t('counts.countAgainButton')}
          </button>
        )}
      </>
    )
  }

  const difference = (line: CountLine) => {
    const isLeftOut = line.leftOut || reasons.has(line.stockItemId)
    return (
      <>
        {isLeftOut ? (
          <span className={line.countedAgainAt === null ? 'tag tag-warn' : 'tag'}>
            {t(approved ? 'counts.leftOutTag' : 'counts.willLeaveOutTag')}
          </span>
        ) : (
          ready && <CountLineDifference line={line} />
        )}
        {ready && !isLeftOut && line.expected !== null && (
          <span className="also">
            {t('counts.lines.onRecordOf', { quantity: baseUnitsText(line.expected, line.baseUnit) })}
          </span>
        )}
      </>
    )
  }

  return (
    <section className="counts-lines">
      <h2>{t('counts.lines.title')}</h2>
      <ListToolbar
        label={t('counts.lines.title')}
        filter={filter}
        searchLabel={t('counts.lines.search')}
        searchPlaceholder={t('counts.lines.searchPlaceholder')}
        order={<FilterSort filter={filter} of="sort" words="counts.lines.sort" />}
      >
        {showsDifferences && <FilterChips filter={filter} of="filter" label="counts.lines.filter" />}
      </ListToolbar>
      <Table
        label={t('counts.lines.title')}
        list={list}
        filter={filter}
        empty={{ icon: 'clipboard', text: t('counts.lines.empty') }}
        columns={[
          { title: t('missing.col.product'), cell: product, names: true },
          {
            title: t('counts.lines.counted'),
            end: true,
            wraps: true,
            cell: line => (
              <>
                {baseUnitsText(line.counted, line.baseUnit)}
                <span className="also">{partsText(line.parts, line.baseUnit)}</span>
              </>
            ),
          },
          showsDifferences && { title: t('counts.lines.difference'), end: true, wraps: true, cell: difference },
        ]}
      />
    </section>
  )
}

const CountLineDifference = ({ line: { difference, baseUnit } }: { line: CountLine }) => {
  if (difference === null) return null
  if (difference === 0) return t('counts.lines.matches')
  const quantity = baseUnitsText(Math.abs(difference), baseUnit)
  return (
    <b>
      {difference < 0 ? t('counts.lines.fewer', { quantity }) : t('counts.lines.more', { quantity })}
      <span className="counts-heard">{t(difference < 0 ? 'counts.lines.fewerHidden' : 'counts.lines.moreHidden')}</span>
    </b>
  )
}
