import { t } from '../../../../../shared/texts/index.ts'
import { Icon } from '../../../../kit/inputs/icon.tsx'
import { PinPad } from '../../../../kit/inputs/pin-pad.tsx'
import { useKeyHold } from '../../../../kit/keys/use-key-hold.ts'
import { ReadFailed } from '../../../../kit/reads/read-place.tsx'
import type { StepProps } from '../step-props.ts'
import type { Prescription } from './use-prescription.ts'

interface RxPharmacistPinProps {
  prescription: Prescription
  box: StepProps['box']
  error: string | null
}

export const RxPharmacistPin = ({ prescription, box, error }: RxPharmacistPinProps) => {
  const { rx, busy, checking, pharmacists, registered, pharmacist, edit, authorise, back } = prescription
  useKeyHold({ ready: registered.state !== 'reading' })
  if (registered.state !== 'read') return <ReadFailed read={registered} autoFocus />

  return (
    <>
      <h1>{t('rx.pinTitle')}</h1>
      {pharmacists.length === 0 ? (
        <p className="warning rx-nobody" role="alert">
          <Icon name="alert" />
          {t('rx.noPharmacists')}
        </p>
      ) : (
        // biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend that nobody is to see
        <div className="list rx-pharmacists" role="group" aria-label={t('rx.pharmacist')}>
          {pharmacists.map(one => (
            <button
              key={one.staffMemberId}
              type="button"
              className="row row-tall"
              aria-pressed={one === pharmacist}
              disabled={busy}
              onClick={() => edit({ pharmacistId: one.staffMemberId, pin: '' })}
            >
              <b>{one.name}</b>
              <span className="help">
                {one.onDuty ? t('rx.onDutyNumber', { number: one.registration.number }) : one.registration.number}
              </span>
            </button>
          ))}
        </div>
      )}
      {pharmacist && (
        <PinPad
          key={pharmacist.staffMemberId}
          id="rx-pin"
          inputRef={box}
          label={t('rx.pinLabel', { name: pharmacist.name })}
          value={rx.pin}
          onChange={pin => edit({ pin })}
          onSubmit={authorise}
          onCancel={back}
          submitLabel={checking ? t('rx.checking') : t('rx.pinSubmit')}
          busy={busy}
          error={error}
          hint={t('rx.pinHint')}
        />
      )}
    </>
  )
}
