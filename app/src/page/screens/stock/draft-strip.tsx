import { useState } from 'react'
import { flushSync } from 'react-dom'
import type { DraftKind } from '../../../shared/drafts.ts'
import { t } from '../../../shared/texts/index.ts'
import { ConfirmDrawer } from '../../kit/inputs/dialogs.tsx'
import { Icon } from '../../kit/inputs/icon.tsx'

interface DraftStripProps {
  draft: DraftKind
  /** Called when the form shall be emptied. */
  onStartFresh: () => void
}

/** Says that a half-filled form is open again, and offers an empty one. */
export const DraftStrip = ({ draft, onStartFresh }: DraftStripProps) => {
  const [asking, ask] = useState(false)
  return (
    <div className="setting-line" role="status">
      <p>
        <Icon name="history" size={16} />
        {t('draft.pickedUp')}
        <button type="button" className="button button-quiet" onClick={() => ask(true)}>
          {t('draft.startFresh')}
        </button>
      </p>
      {asking && (
        <ConfirmDrawer
          title={t(`draft.${draft}.title`)}
          body={t(`draft.${draft}.body`)}
          confirmLabel={t('draft.startFresh')}
          cancelLabel={t('draft.keep')}
          onConfirm={() => {
            // The dialog gives the focus back first.
            flushSync(() => ask(false))
            onStartFresh()
          }}
          onCancel={() => ask(false)}
        />
      )}
    </div>
  )
}
