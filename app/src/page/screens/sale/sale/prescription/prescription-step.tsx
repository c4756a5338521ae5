import { useLayoutEffect } from 'react'
import { t } from '../../../../../shared/texts/index.ts'
import { keepFocusInBox } from '../../../../kit/inputs/focus.ts'
import { Icon } from '../../../../kit/inputs/icon.tsx'
import { KeyCap } from '../../../../kit/inputs/key-cap.tsx'
import { marks } from '../../../../kit/keys/marks.ts'
import { useRefusedScan } from '../../../../kit/keys/use-refused-scan.ts'
import { type StepProps, stepClass, useTypedOver } from '../step-props.ts'
import { RxFields } from './rx-fields.tsx'
import { RxLedger } from './rx-ledger.tsx'
import { RxPharmacistPin } from './rx-pharmacist-pin.tsx'
import { usePrescription } from './use-prescription.ts'
import { usePrescriptionKeys } from './use-prescription-keys.ts'
import './prescription.css'

/** Before a prescription medicine is paid: for whom it is, who wrote it down, and whether a pharmacist lets it go. */
export const PrescriptionStep = ({ sale, inline, box }: StepProps) => {
  const prescription = usePrescription(sale)
  const { rx, busy, back } = prescription
  const error = sale.stage.kind === 'paying' ? sale.stage.error : null
  const picked = rx.patient !== null
  usePrescriptionKeys(prescription, box)

  // biome-ignore lint/correctness/useExhaustiveDependencies: each box takes the typing in its turn
  useLayoutEffect(() => {
    // With a patient picked there is nothing to type: what is typed must not go into the box before.
    if (box.current) box.current.focus()
    else if (document.activeElement instanceof HTMLInputElement) document.activeElement.blur()
  }, [box, rx.box, picked])
  useTypedOver(error)

  useRefusedScan(() => sale.changePaying(() => ({ error: t('scan.notForThisBox') })))

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a press leaves the focus in the box that takes typing
    <div className={stepClass(inline)} onMouseDown={keepFocusInBox}>
      <header className="drawer-head">
        <h1>
          <Icon name="prescription" size={22} />
          {t('rx.title')}
        </h1>
        <button type="button" className="button" disabled={busy} onClick={back}>
          {t('cash.back')}
          <KeyCap>Esc</KeyCap>
        </button>
      </header>
      <div className="sides">
        <section className="side-ground rx-entry" {...marks({ steps: 'prescription' })}>
          {rx.box === 'pin' ? (
            <RxPharmacistPin prescription={prescription} box={box} error={error} />
          ) : (
            <RxFields prescription={prescription} box={box} />
          )}
        </section>
        <RxLedger sale={sale} prescription={prescription} error={error} />
      </div>
    </div>
  )
}
