import type { ImportState } from '../../../../shared/opening-import.ts'
import { t } from '../../../../shared/texts/index.ts'
import { formatCount } from '../../../kit/formats/days.ts'

/** Shows how far the writer has come with the import. People can leave the screen meanwhile. */
export const ImportProgress = ({ state }: { state: ImportState }) => {
  const { phase, done, total } = state
  const text = progressText(state)
  return (
    <div className="import-progress">
      <p role="status">{text}</p>
      <progress aria-label={text} max={Math.max(1, total)} value={phase === 'reading' ? undefined : done} />
      <p className="help">{t('import.progress.hint')}</p>
    </div>
  )
}

const progressText = ({ phase, fileName, done, total }: ImportState): string => {
  if (phase === 'reading') return t('import.progress.reading', { file: fileName ?? '' })
  const rows = { done: formatCount(done), total: formatCount(total) }
  return phase === 'matching' ? t('import.progress.matching', rows) : t('import.progress.importing', rows)
}
