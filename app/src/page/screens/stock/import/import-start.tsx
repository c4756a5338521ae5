import { useState } from 'react'
import type { ImportState } from '../../../../shared/opening-import.ts'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { ErrorLine } from '../../../kit/inputs/notice.tsx'
import type { useOpeningImport } from './use-opening-import.ts'

interface ImportStartProps {
  state: ImportState
  opening: ReturnType<typeof useOpeningImport>
}

/** The first two steps: saving the template, and choosing a workbook. Also says why the last workbook couldn't be read. */
export const ImportStart = ({ state: { failure, fileName }, opening: { busy, act, run } }: ImportStartProps) => {
  const [savedTo, setSavedTo] = useState<string | null>(null)
  const saveTemplate = () =>
    void act(async () => {
      setSavedTo(null)
      setSavedTo((await writerClient.openingImport({ type: 'saveTemplate' })).saved)
    })
  return (
    <>
      {failure && <ErrorLine>{t(`import.failure.${failure}`, { file: fileName ?? '' })}</ErrorLine>}
      <ol className="list tasks">
        <li>
          <span className="task-mark" aria-hidden="true">
            1
          </span>
          <div>
            <b>{t('import.step.template')}</b>
            <p>{t('import.step.templateText')}</p>
            {savedTo !== null && (
              <p className="done import-saved" role="status">
                <Icon name="check" size={16} />
                {t('import.savedTo', { path: savedTo })}
              </p>
            )}
          </div>
          <button type="button" className="button" aria-disabled={busy} onClick={saveTemplate}>
            {t('import.saveTemplate')}
          </button>
        </li>
        <li>
          <span className="task-mark" aria-hidden="true">
            2
          </span>
          <div>
            <b>{t('import.step.choose')}</b>
            <p>{t('import.step.chooseText')}</p>
          </div>
          <button type="button" className="button button-go" aria-disabled={busy} onClick={() => run('chooseWorkbook')}>
            {t('import.choose')}
          </button>
        </li>
      </ol>
    </>
  )
}
