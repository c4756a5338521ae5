import type { SyntheticEvent } from 'react'
import type { AddedPharmacy, ReplaceOrAdd } from '../../../shared/device-setup.ts'
import { t } from '../../../shared/texts/index.ts'
import { useDeviceStep } from '../../kit/inputs/device-step.ts'
import { KeyCap } from '../../kit/inputs/key-cap.tsx'
import { WarningLine } from '../../kit/inputs/notice.tsx'
import { pharmacyLabel } from './pharmacy-label.ts'

interface PharmacyAddedPanelProps {
  pharmacy: AddedPharmacy
  /** Called when the new pharmacy already has a PC: another one was quicker. */
  onReplacing: (status: ReplaceOrAdd) => void
  onLeave: () => void
}

/** Offers to set this PC up in the pharmacy that was just added. It has no PC yet, so there is none to replace. */
export const PharmacyAddedPanel = ({ pharmacy, onReplacing, onLeave }: PharmacyAddedPanelProps) => {
  const { busy, notice, form, ask, leave } = useDeviceStep()
  const label = pharmacyLabel(pharmacy)

  const setUp = async (event: SyntheticEvent) => {
    event.preventDefault()
    const answer = await ask({ kind: 'choosePharmacy', pharmacyId: pharmacy.pharmacyId })
    if (answer?.status.kind === 'replaceOrAdd') onReplacing(answer.status)
  }

  return (
    <form className="welcome-form" ref={form} onSubmit={event => void setUp(event)}>
      <header>
        <h1>{label}</h1>
        <p className="intro">{t('pharmacyAdded.intro', { business: pharmacy.businessName })}</p>
      </header>
      {/* biome-ignore lint/a11y/noAutofocus: it is all that is left to do */}
      <button type="submit" className="button button-go button-wide" autoFocus disabled={busy}>
        {busy ? t('ownerSignIn.submitting') : t('pharmacyAdded.setUp', { pharmacy: label })}
        <KeyCap>Enter</KeyCap>
      </button>
      <footer className="panel-foot">
        <WarningLine>{notice}</WarningLine>
        <button type="button" className="button" disabled={busy} onClick={() => leave(onLeave)}>
          {t('replace.back')}
        </button>
      </footer>
    </form>
  )
}
