import { t } from '../../../../../shared/texts/index.ts'
import { Icon } from '../../../../kit/inputs/icon.tsx'
import { type DispensingNeeds, type PrescriptionDraft, patientFromText } from './prescription-draft.ts'

interface RxSummaryLineProps {
  rx: PrescriptionDraft | null
  needs: DispensingNeeds
}

const rxSummary = ({ patient, patientText, prescriberText, done }: PrescriptionDraft): string => {
  const name = patient?.name ?? patientFromText(patientText)?.name
  return [
    ...(name ? [t('rx.summaryFor', { name })] : []),
    done === 'noPrescription' ? t('rx.summaryNoPrescription') : prescriberText.trim(),
  ].join(t('list.separator'))
}

/** For whom the medicines are, while they are paid. */
export const RxSummaryLine = ({ rx, needs }: RxSummaryLineProps) =>
  needs.dispensing &&
  rx?.done && (
    <p className="rx-summary">
      <Icon name="prescription" />
      <b>{rxSummary(rx)}</b>
      <span className="help">{t('rx.summaryChange')}</span>
    </p>
  )
