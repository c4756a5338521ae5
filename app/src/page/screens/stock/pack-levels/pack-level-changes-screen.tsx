/*
 * Shows a paged table of stock items whose pack levels differ between the pharmacy and the
 * catalogue, and sends the choice made on a row. The filter's state becomes the question of the
 * query, whose rows give the table both sides of a change. A press on a row's button runs
 * `decide`, which sends the command through the one set of deeds that the buttons and the
 * surrounding place share. Those deeds are built on the list and `onChanged`.
 */
import { countedUnit } from '@corvessa/domain-core/rules'
import { t } from '../../../../shared/texts/index.ts'
import { type RowOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { formatCount } from '../../../kit/formats/days.ts'
import { nameAndStrength } from '../../../kit/formats/labels.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { FilterChips } from '../../../kit/lists/filters.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePagedList } from '../../../kit/lists/paged-list.ts'
import { Table } from '../../../kit/lists/table.tsx'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import type { ScreenProps } from '../../screen-props.ts'
import { DecisionButton, DecisionsPlace, useDecisions } from '../decisions.tsx'
import './pack-levels.css'

const PACK_LEVEL_CHANGES_PAGE = 25
/**
 * The query compares only with 'kept': 'waiting' asks for `declined: false`, and 'kept' asks for
 * `declined: true`. A third view added here would be read as waiting until the query handles it.
 */
const PACK_LEVEL_CHANGE_VIEWS = ['waiting', 'kept'] as const

type PackLevelChange = RowOf<'packLevelChanges'>

/** Stock items whose packs the catalogue has changed. For each the pharmacy takes the new packs, or keeps its own. */
export const PackLevelChangesScreen = ({ onChanged, onGoTo }: ScreenProps) => {
  const filter = useListFilter('packLevels', { narrows: { shown: PACK_LEVEL_CHANGE_VIEWS } })
  // `shown` is the page's own word, so it is taken out and sent as `declined`, while the rest of
  // the question goes on unchanged. The stock item's id identifies a row, so one row has to carry
  // the changes of all levels of that item.
  const list = usePagedList(
    filter.asked,
    ({ shown, ...question }) =>
      writerClient.query({ type: 'packLevelChanges', declined: shown === 'kept', ...question }),
    change => change.stockItemId,
    PACK_LEVEL_CHANGES_PAGE,
  )
  const deeds = useDecisions(list, onChanged)

  /** Sends the packs that were shown: the records refuse the decision if the catalogue has changed them again. */
  const decide = (type: 'acceptPackLevels' | 'declinePackLevels', change: PackLevelChange) =>
    deeds.run(async () => {
      // Declining sends `proposed` too, not `kept`: the decision is about this very proposal,
      // whichever way it goes.
      await writerClient.execute({ type, stockItemId: change.stockItemId, levels: change.proposed })
      // Reached only once the command has succeeded, so a refused decision never gets the text of
      // a finished one.
      return t(type === 'acceptPackLevels' ? 'packLevels.used' : 'packLevels.kept', { name: nameAndStrength(change) })
    })

  return (
    <DecisionsPlace
      deeds={deeds}
      title={t('packLevels.title')}
      back={
        <button type="button" className="button" onClick={() => onGoTo('products')}>
          <Icon name="arrowLeft" />
          {t('packLevels.back')}
        </button>
      }
    >
      <ListToolbar
        label={t('packLevels.title')}
        filter={filter}
        searchLabel={t('packLevels.search')}
        searchPlaceholder={t('packLevels.searchPlaceholder')}
        autoFocus
      >
        <FilterChips filter={filter} of="shown" label="packLevels.filter" />
      </ListToolbar>
      <Table
        label={t('packLevels.title')}
        caption={t('packLevels.caption', { count: formatCount(list.total) })}
        list={list}
        filter={filter}
        empty={{ icon: 'check', text: t('packLevels.none') }}
        columns={[
          { title: t('packLevels.col.product'), cell: nameAndStrength, wraps: true },
          {
            title: t('packLevels.col.kept'),
            // Draws the pharmacy's own levels. With strip 10 and box 100 kept, and a change of box
            // to null, the box line gets the "gone" tag and the strip line stays plain.
            cell: ({ kept, changes, baseUnit }) =>
              kept.map(level => {
                // Levels are matched by name. A null `to` means that the catalogue has dropped the
                // level; one that merely has another count is not marked here, but in the proposed
                // column.
                const gone = changes.some(({ name, to }) => name === level.name && to === null)
                return (
                  <PackLevelLine
                    key={level.name}
                    level={level}
                    unit={baseUnit}
                    note={gone ? t('packLevels.gone') : null}
                  />
                )
              }),
            wraps: true,
          },
          {
            title: t('packLevels.col.proposed'),
            // Draws the catalogue's levels, each with the count it had before. If strip goes from
            // 10 to 12, the line gives 12 and its tag gives 10.
            cell: ({ proposed, changes, baseUnit }) =>
              proposed.map(level => {
                // Undefined for a level that is the same on both sides, which then gets no tag.
                const change = changes.find(({ name }) => name === level.name)
                return (
                  <PackLevelLine
                    key={level.name}
                    level={level}
                    unit={baseUnit}
                    note={change ? t('packLevels.was', { count: formatCount(change.from) }) : null}
                  />
                )
              }),
            wraps: true,
          },
          {
            title: t('packLevels.col.actions'),
            unseen: true,
            // A declined change loses its "keep" button, as that choice is already made, but can
            // still be accepted later.
            cell: change => {
              const name = nameAndStrength(change)
              return (
                <div className="buttons">
                  <DecisionButton
                    text={t('packLevels.use')}
                    says={t('packLevels.useFor', { name })}
                    deeds={deeds}
                    onPress={() => decide('acceptPackLevels', change)}
                  />
                  {!change.declined && (
                    <DecisionButton
                      text={t('packLevels.keep')}
                      says={t('packLevels.keepFor', { name })}
                      deeds={deeds}
                      onPress={() => decide('declinePackLevels', change)}
                    />
                  )}
                </div>
              )
            },
          },
        ]}
      />
    </DecisionsPlace>
  )
}

interface PackLevelLineProps {
  /**
   * Typed by the kept levels, though proposed ones are drawn with it as well, so both must have
   * the same shape.
   */
  level: PackLevelChange['kept'][number]
  unit: string
  /** How the pack differs between the pharmacy and the catalogue. */
  note: string | null
}

/**
 * The count is passed twice: formatted for reading, and raw to `countedUnit`, which needs the
 * number to word the unit.
 */
const PackLevelLine = ({ level: { name, baseUnits }, unit, note }: PackLevelLineProps) => (
  <span className="pack-levels-line">
    {t('packLevels.level', { name, count: formatCount(baseUnits), unit: countedUnit(unit, baseUnits) })}
    {note && <span className="tag tag-warn">{note}</span>}
  </span>
)
