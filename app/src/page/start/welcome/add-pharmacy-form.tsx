import { validateAddPharmacyForm } from '@corvessa/cloud/signup-form'
import type { SyntheticEvent } from 'react'
import type { AddedPharmacy, OwnerBusiness } from '../../../shared/device-setup.ts'
import { t } from '../../../shared/texts/index.ts'
import { FormField } from './form-field.tsx'
import { PanelFoot } from './panel-foot.tsx'
import { RegionField, Registrations } from './pharmacy-fields.tsx'
import { signupToday, usePharmacyForm } from './pharmacy-form.ts'

interface AddPharmacyFormProps {
  business: OwnerBusiness
  onAdded: (pharmacy: AddedPharmacy) => void
  onBack: () => void
}

/** Adds another pharmacy to a business that has signed up before. */
export const AddPharmacyForm = ({ business, onAdded, onBack }: AddPharmacyFormProps) => {
  const form = usePharmacyForm({ pharmacyName: business.pharmacyName || business.name })
  const { step, field, pharmacy } = form

  const submit = async (event: SyntheticEvent) => {
    event.preventDefault()
    const answer = await form.send(
      { kind: 'addPharmacy', businessId: business.businessId, form: pharmacy },
      validateAddPharmacyForm(pharmacy, signupToday()),
    )
    if (answer && 'added' in answer) onAdded(answer.added)
    else if (answer && answer.status.kind !== 'ready') step.refuse(t('welcome.internal'))
  }

  return (
    <form className="welcome-form" ref={step.form} noValidate onSubmit={event => void submit(event)}>
      <header>
        <h1>{t('addPharmacy.title', { business: business.name })}</h1>
        <p className="intro">{t('addPharmacy.intro')}</p>
      </header>
      <fieldset disabled={step.busy}>
        <legend>{t('addPharmacy.sectionPharmacy')}</legend>
        <FormField
          label={t('signup.pharmacyName')}
          help={t('addPharmacy.nameHelp')}
          maxLength={48}
          {...field('pharmacyName')}
        />
        <RegionField disabled={step.busy} {...field('region')} />
        <FormField label={t('signup.town')} autoFocus maxLength={60} {...field('town')} />
        <FormField label={t('signup.area')} help={t('signup.areaHintSeveral')} maxLength={60} {...field('area')} />
        <FormField
          label={t('signup.phone')}
          help={t('signup.phoneHelp')}
          type="tel"
          maxLength={20}
          {...field('phone')}
        />
      </fieldset>
      <Registrations form={form} />
      <PanelFoot
        step={step}
        warns
        submit={step.busy ? t('addPharmacy.submitting') : t('addPharmacy.submit')}
        back={{ label: t('addPharmacy.back'), go: onBack }}
      />
    </form>
  )
}
