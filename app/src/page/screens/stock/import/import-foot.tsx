import { useState } from 'react'
import { type ImportState, ROW_FAULTS } from '../../../../shared/opening-import.ts'
import { t } from '../../../../shared/texts/index.ts'
import { formatCount } from '../../../kit/formats/days.ts'
import { ConfirmDrawer } from '../../../kit/inputs/dialogs.tsx'
import { Icon } from '../../../kit/inputs/icon.tsx'
import type { useOpeningImport } from './use-opening-import.ts'

interface ImportFootProps {
  state: ImportState
  opening: ReturnType<typeof useOpeningImport>
  /** The notice after one choice was taken for several rows. */
  said: string | null
  /** Lists the rows that weren't imported; null while the list shows just those. */
  onShowNotImported: (() => void) | null
}

/** Below the rows: how many are ready, and the button for the next step. */
export const ImportFoot = ({ state, opening: { busy, run }, said, onShowNotImported }: ImportFootProps) => {
  const { phase, counts, unconfirmed, toImport, faults } = state
  /** What comes after the question whether to give the review up. */
  const [leaving, askToLeave] = useState<'closeImport' | 'chooseWorkbook' | null>(null)

  const done = phase === 'done'
  const leave = (next: 'closeImport' | 'chooseWorkbook') => {
    if (done) run(next)
    else if (!busy) askToLeave(next)
  }
  return (
    <footer className="screen-foot">
      <div className="says">
        <p role="status">
          <b>{summaryText(state)}</b>
        </p>
        {!done &&
          ROW_FAULTS.filter(fault => faults[fault] > 0).map(fault => (
            <p key={fault} className="warning help">
              {faults[fault] === 1
                ? t(`import.bar.${fault}One`)
                : t(`import.bar.${fault}`, { count: formatCount(faults[fault]) })}
            </p>
          ))}
        {state.result && <ImportOutcome counts={counts} result={state.result} />}
        {said && (
          <p className="done" role="status">
            <Icon name="check" size={16} />
            {said}
          </p>
        )}
      </div>
      {done && counts.notImported > 0 && onShowNotImported && (
        <button type="button" className="button button-quiet" onClick={onShowNotImported}>
          {t('import.showNotImported')}
        </button>
      )}
      {!done && (
        <button type="button" className="button button-quiet" aria-disabled={busy} onClick={() => leave('closeImport')}>
          {t('import.putAway')}
        </button>
      )}
      <button type="button" className="button" aria-disabled={busy} onClick={() => leave('chooseWorkbook')}>
        {t('import.chooseAnother')}
      </button>
      {done ? (
        <button type="button" className="button button-go" aria-disabled={busy} onClick={() => leave('closeImport')}>
          {t('import.finish')}
        </button>
      ) : (
        <button
          type="button"
          className="button button-go"
          disabled={unconfirmed > 0 || toImport === 0}
          aria-disabled={busy}
          onClick={() => run('runImport')}
        >
          {toImport === 1 ? t('import.runOne') : t('import.run', { count: formatCount(toImport) })}
        </button>
      )}
      {leaving && (
        <ConfirmDrawer
          title={t('import.leave.title')}
          body={t('import.leave.body', { count: formatCount(counts.all) })}
          confirmLabel={t(leaving === 'closeImport' ? 'import.leave.close' : 'import.leave.another')}
          cancelLabel={t('import.leave.keep')}
          onConfirm={() => {
            askToLeave(null)
            run(leaving)
          }}
          onCancel={() => askToLeave(null)}
        />
      )}
    </footer>
  )
}

/** What is left to do before the import, or how many rows it will import. */
export const summaryText = ({ phase, unconfirmed, toImport }: ImportState): string => {
  if (phase === 'done') return t('import.bar.done')
  if (unconfirmed === 1) return t('import.bar.toConfirmOne')
  if (unconfirmed > 1) return t('import.bar.toConfirm', { count: formatCount(unconfirmed) })
  return toImport === 1 ? t('import.bar.readyOne') : t('import.bar.ready', { count: formatCount(toImport) })
}

interface ImportOutcomeProps {
  counts: ImportState['counts']
  result: NonNullable<ImportState['result']>
}

/** How many rows were imported. With none it doesn't look like a success. */
const ImportOutcome = ({ counts: { imported, notImported }, result }: ImportOutcomeProps) => {
  const text = [
    t('import.done', {
      rows: formatCount(imported),
      products: formatCount(result.products),
      added: formatCount(result.newProducts),
    }),
    notImported === 1 && t('import.doneNotImportedOne'),
    notImported > 1 && t('import.doneNotImported', { count: formatCount(notImported) }),
  ]
  return (
    <p className={imported > 0 ? 'done' : 'warning help'} role="status">
      {imported > 0 && <Icon name="check" size={16} />}
      {text.filter(Boolean).join(' ')}
    </p>
  )
}
