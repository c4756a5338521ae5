import { useEffect, useEffectEvent } from 'react'
import type { ImportState } from '../../../../shared/opening-import.ts'
import { t } from '../../../../shared/texts/index.ts'
import { formatCount } from '../../../kit/formats/days.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { ErrorLine } from '../../../kit/inputs/notice.tsx'
import type { ScreenProps } from '../../screen-props.ts'
import { ImportProgress } from './import-progress.tsx'
import { ImportReview, useImportFilter } from './import-review.tsx'
import { ImportStart } from './import-start.tsx'
import { useOpeningImport } from './use-opening-import.ts'
import './import.css'

const UNREAD = ['sheets', 'columns'] as const

/** Imports the opening stock from a pharmacy's own workbook, which is chosen, read, checked and imported. */
export const ImportScreen = ({ onChanged }: ScreenProps) => {
  const opening = useOpeningImport()
  const { state, problem } = opening
  const phase = state?.phase ?? 'none'

  const filter = useImportFilter(phase === 'done')
  const turned = useEffectEvent(() => {
    // The search of the last workbook would hide rows of the next.
    if (phase === 'reading') filter.clear()
    if (phase === 'done') onChanged()
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: another phase is the reason
  useEffect(() => turned(), [phase])

  const head = (
    <header>
      <h1>{t('import.title')}</h1>
      {state && phase !== 'none' && phase !== 'failed' ? (
        <p className="import-file">
          <Icon name="sheet" />
          <span className="cut">{fileText(state)}</span>
        </p>
      ) : (
        <p className="intro">{t('import.intro')}</p>
      )}
      {phase === 'review' &&
        UNREAD.map(
          what =>
            state &&
            state.unread[what].length > 0 && (
              <p key={what} className="warning help">
                {t(`import.unread.${what}`, { names: state.unread[what].join(t('list.separator')) })}
              </p>
            ),
        )}
      {problem && <ErrorLine>{problem}</ErrorLine>}
    </header>
  )
  if (state && (phase === 'review' || phase === 'done')) {
    return <ImportReview head={head} state={state} filter={filter} opening={opening} />
  }
  return (
    <section className="side-ground one-side import-place">
      {head}
      {state &&
        (phase === 'none' || phase === 'failed' ? (
          <ImportStart state={state} opening={opening} />
        ) : (
          <ImportProgress state={state} />
        ))}
    </section>
  )
}

const fileText = ({ fileName, phase, total, counts }: ImportState): string => {
  // Until all rows are matched, the review has only some of them.
  const rows = phase === 'matching' ? total : counts.all
  if (rows === 0) return fileName ?? ''
  const rowsText = rows === 1 ? t('import.fileRowsOne') : t('import.fileRows', { count: formatCount(rows) })
  return [fileName, rowsText].join(t('list.separator'))
}
