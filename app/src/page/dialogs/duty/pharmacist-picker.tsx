import { isLockedOut } from '@corvessa/domain-core/rules'
import { t } from '../../../shared/texts/index.ts'
import type { RowOf } from '../../kit/clients/writer-client.ts'
import { TIME_ZONE } from '../../kit/formats/country.ts'
import { formatTime } from '../../kit/formats/days.ts'
import { Icon } from '../../kit/inputs/icon.tsx'
import { initialsOf, registrationExpiringText } from '../../words/people.ts'
import { useSelectedFocus } from '../approval/person-key.ts'

type Pharmacist = RowOf<'pharmacists'>

/** Why this pharmacist can't go on duty now; null when they can. */
const hindrance = ({ registration, mustChangePin, lockedUntil }: Pharmacist, now: number): string | null => {
  if (registration.state === 'expired') return t('duty.registrationExpired')
  if (mustChangePin) return t('duty.oneTimePin')
  return isLockedOut(lockedUntil, now) ? t('approval.lockedUntil', { time: formatTime(lockedUntil, TIME_ZONE) }) : null
}

export const availablePharmacists = (pharmacists: readonly Pharmacist[], now: number): Pharmacist[] =>
  pharmacists.filter(pharmacist => hindrance(pharmacist, now) === null)

interface PharmacistPickerProps {
  title: string
  /** All but the one on duty. */
  pharmacists: readonly Pharmacist[]
  selected: Pharmacist | null
  tillOpen: boolean
  now: number
  onChoose: (pharmacist: Pharmacist) => void
}

export const PharmacistPicker = ({ title, pharmacists, selected, tillOpen, now, onChoose }: PharmacistPickerProps) => {
  const selectedId = selected?.staffMemberId
  const list = useSelectedFocus(selected)
  const nobody = tillOpen ? pharmacists.length === 0 && t('duty.noPharmacists') : t('duty.tillClosed')

  return (
    <>
      <div className="step-head" aria-live="polite">
        <h2>{title}</h2>
      </div>
      {nobody ? (
        <p className="warning approvers-none">
          <Icon name="alert" />
          {nobody}
        </p>
      ) : (
        // biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend that nobody is to see
        <div ref={list} className="list approvers" role="group" tabIndex={-1} aria-label={title}>
          {pharmacists.map(pharmacist => {
            const { staffMemberId, name, registration } = pharmacist
            const hindered = hindrance(pharmacist, now)
            const { state, daysLeft } = registration
            const note = hindered ?? (state === 'expiring' && registrationExpiringText(daysLeft))
            return (
              <button
                key={staffMemberId}
                type="button"
                className="row row-tall"
                aria-pressed={staffMemberId === selectedId}
                disabled={hindered !== null}
                onClick={() => onChoose(pharmacist)}
              >
                <span className="avatar" aria-hidden="true">
                  {initialsOf(name)}
                </span>
                <span className="two-lines">
                  <b>{name}</b>
                  <span className="help">{t('duty.registrationNumber', { number: registration.number })}</span>
                </span>
                {note && <span className="warning approver-note">{note}</span>}
              </button>
            )
          })}
        </div>
      )}
      <p className="key-hint">
        <Icon name="keyboard" />
        {t('duty.pickHint')}
      </p>
    </>
  )
}
