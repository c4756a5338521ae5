/*
 * Lets an Owner pick one of their pharmacies for this PC, or start adding another pharmacy to one
 * of their businesses. Both kinds of choice share one radio group and one string of state, and the
 * submit handler and the button's label work out from it which kind is picked. A pharmacy is sent
 * to the device, and an answer of kind `replaceOrAdd` is handed to the parent. Another pharmacy
 * goes straight to the parent, with no call.
 */
import { type SyntheticEvent, useState } from 'react'
import type { OwnerBusiness, OwnerPharmacy, ReplaceOrAdd } from '../../../shared/device-setup.ts'
import { businessesOf } from '../../../shared/owner-businesses.ts'
import { t } from '../../../shared/texts/index.ts'
import { Choice } from '../../kit/inputs/choices.tsx'
import { useDeviceStep } from '../../kit/inputs/device-step.ts'
import { Icon } from '../../kit/inputs/icon.tsx'
import { PanelFoot } from './panel-foot.tsx'
import { pharmacyLabel } from './pharmacy-label.ts'

interface ChoosePharmacyFormProps {
  pharmacies: readonly OwnerPharmacy[]
  onReplacing: (status: ReplaceOrAdd) => void
  onAdding: (business: OwnerBusiness) => void
  onLeave: () => void
}

/**
 * Keeps the two kinds of choice apart in one string: a business with the id `b7` is held as
 * `another:b7`, a pharmacy as its bare id.
 */
const ANOTHER_PHARMACY_PREFIX = 'another:'

/** Asks an Owner with several pharmacies which of them this PC is in. */
export const ChoosePharmacyForm = ({ pharmacies, onReplacing, onAdding, onLeave }: ChoosePharmacyFormProps) => {
  const step = useDeviceStep()
  // The first pharmacy starts out picked, and `choice` gives it the focus too. With an empty list
  // this is undefined, and submit does nothing.
  const [picked, setPicked] = useState(pharmacies[0]?.pharmacyId)
  const businesses = businessesOf(pharmacies)
  // Found anew on each render, so it can't disagree with `picked`. Undefined means that a pharmacy
  // is picked.
  const another = businesses.find(({ businessId }) => picked === ANOTHER_PHARMACY_PREFIX + businessId)

  const submit = async (event: SyntheticEvent) => {
    event.preventDefault()
    if (step.busy || picked === undefined) return
    if (another) return onAdding(another)
    // Only a bare pharmacy id gets this far, since a prefixed value has returned above.
    const answer = await step.ask({ kind: 'choosePharmacy', pharmacyId: picked })
    if (answer?.status.kind === 'replaceOrAdd') onReplacing(answer.status)
  }

  const choice = (value: string) => ({
    group: 'pharmacy',
    picked: picked === value,
    first: value === pharmacies[0]?.pharmacyId,
    onPick: () => {
      // The notice was about the choice before, so it goes when the pick changes.
      setPicked(value)
      step.say(null)
    },
  })

  const submitLabel = another ? t('choose.submitAnother') : t('choose.submit')
  return (
    <form className="welcome-form" ref={step.form} onSubmit={event => void submit(event)}>
      <header>
        <h1>{t('choose.title')}</h1>
        <p className="intro">{t('choose.intro')}</p>
      </header>
      <fieldset className="list choices" disabled={step.busy} aria-label={t('choose.title')}>
        {pharmacies.map(pharmacy => (
          <Choice key={pharmacy.pharmacyId} {...choice(pharmacy.pharmacyId)} name={pharmacyLabel(pharmacy)}>
            {pharmacy.businessName}
          </Choice>
        ))}
        {businesses.map(({ businessId, name }) => (
          <Choice
            key={businessId}
            {...choice(ANOTHER_PHARMACY_PREFIX + businessId)}
            name={
              <>
                <Icon name="plus" />
                {t('choose.another', { business: name })}
              </>
            }
          >
            {t('choose.anotherMeta', { business: name })}
          </Choice>
        ))}
      </fieldset>
      <PanelFoot
        step={step}
        warns
        submit={step.busy ? t('ownerSignIn.submitting') : submitLabel}
        back={{ label: t('replace.back'), go: () => step.leave(onLeave) }}
      />
    </form>
  )
}
