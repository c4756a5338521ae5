import type { BackupStatus } from '../../../shared/backups.ts'
import type { OwnRetirement } from '../../../shared/retirements.ts'
import { t } from '../../../shared/texts/index.ts'
import { mayOpenScreen } from '../../screens/navigation.ts'
import type { ScreenProps } from '../../screens/screen-props.ts'
import { mayDecide } from '../../screens/session.ts'
import { retirementSentence } from '../retired/own-retirement.ts'
import { ArrivingStrip } from './arriving-strip.tsx'
import { BackupOverdueStrip } from './backup-overdue-strip.tsx'
import { HeldEntriesStrip } from './held-entries-strip.tsx'
import { LanNoteStrip } from './lan-note-strip.tsx'
import { ReplacingStrip } from './replacing-strip.tsx'
import { StatusStrip } from './status-strip.tsx'
import { UpdateStrip } from './update-strip.tsx'

interface CounterStripsProps extends Pick<ScreenProps, 'session' | 'onGoTo'> {
  /** While somebody is selling, strips that can wait neither appear nor disappear. */
  saleInProgress: boolean
  backup: { status: BackupStatus; again: () => void }
  till: 'loading' | 'open' | 'closed'
  /** Null unless this PC was retired, and also where the screen below says so. */
  retirement: OwnRetirement | null
}

/**
 * The strips under the top bar, which tell what this PC does in the background. Those that ask for a decision come first.
 */
export const CounterStrips = ({ session, onGoTo, saleInProgress, backup, till, retirement }: CounterStripsProps) => (
  <>
    {retirement && <StatusStrip icon="pc" title={t('retired.screen.title')} text={retirementSentence(retirement)} />}
    {backup.status.registered && mayDecide(session) && (
      <BackupOverdueStrip status={backup.status} hold={saleInProgress} onChanged={backup.again} />
    )}
    {backup.status.registered && <ReplacingStrip mayDecide={mayDecide(session)} />}
    <ArrivingStrip hold={saleInProgress} />
    <UpdateStrip hold={saleInProgress} till={till} />
    <LanNoteStrip hold={saleInProgress} onShow={mayOpenScreen('pcs', session) ? () => onGoTo('pcs') : undefined} />
    <HeldEntriesStrip hold={saleInProgress} />
  </>
)
