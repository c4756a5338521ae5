import { useState } from 'react'
import { flushSync } from 'react-dom'
import type { BackupStatus } from '../../../shared/backups.ts'
import type { OwnRetirement } from '../../../shared/retirements.ts'
import { t } from '../../../shared/texts/index.ts'
import { waitingText } from '../../dialogs/backup/backup-words.ts'
import { useDeviceStep } from '../../kit/inputs/device-step.ts'
import { ConfirmDrawer } from '../../kit/inputs/dialogs.tsx'
import { Icon } from '../../kit/inputs/icon.tsx'
import { ErrorLine, WarningLine } from '../../kit/inputs/notice.tsx'
import { retirementSentence } from './own-retirement.ts'
import './retired-pc-screen.css'

interface RetiredPcScreenProps {
  retirement: OwnRetirement
  owner: boolean
  backup: BackupStatus
  /** Whether this PC's till is open. Its cash is counted first: nobody could do that after the PC is set up afresh. */
  tillOpen: boolean
}

/** Stands in place of the sale on a retired PC, which sells nothing more. */
export const RetiredPcScreen = ({ retirement, owner, backup, tillOpen }: RetiredPcScreenProps) => (
  <div className="one-side retired-pc">
    <section className="card">
      <span className="badge-round">
        <Icon name="pc" size={24} />
      </span>
      <h1>{t('retired.screen.title')}</h1>
      <p className="intro">{retirementSentence(retirement)}</p>
      <div className="retired-pc-kept">
        <h2>{t('retired.screen.keptTitle')}</h2>
        <p>{t('retired.screen.kept')}</p>
        {backup.entries > 0 && (
          <p>
            {t(backup.staysHere ? 'retired.screen.staysHere' : 'retired.screen.unsent', { what: waitingText(backup) })}
          </p>
        )}
        <p>{owner ? t('retired.screen.ownerNext') : t('retired.screen.cashierNext')}</p>
      </div>
      {owner && <SetUpAfresh tillOpen={tillOpen} staysHere={backup.staysHere} />}
    </section>
  </div>
)

const SetUpAfresh = ({ tillOpen, staysHere }: { tillOpen: boolean; staysHere: boolean }) => {
  const [asking, setAsking] = useState(false)
  const step = useDeviceStep(() => t('retired.afresh.failed'))

  /** Only a refusal gets an answer. Otherwise the program ends, and starts again with the set-up. */
  const setUpAfresh = () => {
    flushSync(() => setAsking(false)) // so that the button has the focus again, where the step gives it back
    void step.ask({ kind: 'setUpAfresh' })
  }

  return (
    <>
      {tillOpen && !step.notice ? (
        <WarningLine>{t('retired.afresh.tillOpen')}</WarningLine>
      ) : (
        <ErrorLine>{step.notice}</ErrorLine>
      )}
      <button type="button" className="button" disabled={step.busy} onClick={() => setAsking(true)}>
        {t('retired.afresh.action')}
      </button>
      {asking && (
        <ConfirmDrawer
          title={t('retired.afresh.title')}
          body={t(staysHere ? 'retired.afresh.bodyStays' : 'retired.afresh.body')}
          confirmLabel={t('retired.afresh.action')}
          cancelLabel={t('retired.afresh.cancel')}
          onConfirm={setUpAfresh}
          onCancel={() => setAsking(false)}
        />
      )}
    </>
  )
}
