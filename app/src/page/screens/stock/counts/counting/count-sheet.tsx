import { t } from '../../../../../shared/texts/index.ts'
import { formatCount } from '../../../../kit/formats/days.ts'
import { nameAndStrength } from '../../../../kit/formats/labels.ts'
import { Icon } from '../../../../kit/inputs/icon.tsx'
import type { GrowingList } from '../../../../kit/lists/growing-list.ts'
import { List } from '../../../../kit/lists/list.tsx'
import type { ListFilter } from '../../../../kit/lists/list-filter.ts'
import { ListToolbar } from '../../../../kit/lists/toolbar.tsx'
import { partsText } from '../../counted-packs.ts'
import type { CountLine } from '../count-words.tsx'

/** With more lines than this the sheet has a search. */
const LOOKED_OVER = 8

interface CountSheetProps {
  list: GrowingList<CountLine>
  filter: ListFilter
  /** How many lines the count has, whatever the search shows. */
  lines: number
  onCount: (line: CountLine) => void
  onTakeOut: (line: CountLine) => void
  onFinish: () => void
  onDiscard: () => void
}

/** The lines of the count so far, the latest first. Each can be counted again or taken out. */
export const CountSheet = ({ list, filter, lines, onCount, onTakeOut, onFinish, onDiscard }: CountSheetProps) => (
  <aside className="side-paper">
    <header className="side-head">
      <h1>{t('counting.sheet')}</h1>
      <b className="figures">{t('counting.sheetCount', { count: formatCount(lines) })}</b>
    </header>
    <div className="counting-sheet">
      {(lines > LOOKED_OVER || filter.text !== '') && (
        <ListToolbar
          label={t('counting.sheet')}
          filter={filter}
          searchLabel={t('counts.lines.search')}
          searchPlaceholder={t('counts.lines.searchPlaceholder')}
        />
      )}
      <List
        label={t('counting.sheet')}
        className="counting-lines"
        list={list}
        filter={filter}
        empty={{ icon: 'clipboard', text: t('counts.lines.empty') }}
      >
        {line => {
          const name = nameAndStrength(line)
          return (
            <>
              <button
                type="button"
                className="counting-line"
                title={t('counting.again', { name })}
                onClick={() => onCount(line)}
              >
                <b>{name}</b>
                <span>{partsText(line.parts, line.baseUnit)}</span>
              </button>
              <button
                type="button"
                className="clear"
                aria-label={t('counting.remove', { name })}
                onClick={() => onTakeOut(line)}
              >
                <Icon name="close" size={16} />
              </button>
            </>
          )
        }}
      </List>
    </div>
    <footer className="side-foot counting-ends">
      <button type="button" className="button" disabled={lines === 0} onClick={onFinish}>
        {t('counting.finish')}
      </button>
      <button type="button" className="button button-quiet" onClick={onDiscard}>
        {t('counting.discard')}
      </button>
    </footer>
  </aside>
)
