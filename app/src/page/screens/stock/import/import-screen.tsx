import { useEffect, useEffectEvent } from 'react'
import type { ImportState } from '../../../../shared/opening-import.ts'
import { t } from '../../../../shared/texts/index.ts'
import { formatCount } from '../../../kit/formats/days.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { ErrorLine } from '../../../kit/inputs/notice.tsx'
import type { ScreenProps } from '../../screen-props.ts'
import { ImportProgress } from './import-progress.tsx'
import { ImportReview } from './import-review.tsx'
import { ImportStart } from './import-start.tsx'
import { useOpeningImport } from './use-opening-import.ts'
import './import.css'

/** A shop's own workbook becomes its opening stock: chosen, read, looked over and imported. */
export const ImportScreen = ({ onChanged }: ScreenProps) => {
  const opening = useOpeningImport()
  const { state, problem } = opening
  const phase = state?.phase ?? 'none'

  const imported = useEffectEvent(() => onChanged())
  useEffect(() => {
    if (phase === 'done') imported()
  }, [phase])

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
      {problem && <ErrorLine>{problem}</ErrorLine>}
    </header>
  )
  if (state && (phase === 'review' || phase === 'done')) {
    return <ImportReview head={head} state={state} opening={opening} />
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
  // Until all are matched, only some of them are in the review.
  const rows = phase === 'matching' ? total : counts.all
  if (rows === 0) return fileName ?? ''
  const rowsText = rows === 1 ? t('import.fileRowsOne') : t('import.fileRows', { count: formatCount(rows) })
  return [fileName, rowsText].join(t('list.separator'))
}
