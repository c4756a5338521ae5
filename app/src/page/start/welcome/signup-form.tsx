import { validateSignupForm } from '@corvessa/cloud/signup-form'
import type { SyntheticEvent } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { Icon } from '../../kit/inputs/icon.tsx'
import { pinDigits } from '../../kit/inputs/pin.ts'
import { FormField } from './form-field.tsx'
import { PanelFoot } from './panel-foot.tsx'
import { RegionField, Registrations } from './pharmacy-fields.tsx'
import { signupToday, usePharmacyForm } from './pharmacy-form.ts'

/** Signs up a new owner with their business and its first pharmacy. This PC becomes the pharmacy's first. */
export const SignupForm = () => {
  const form = usePharmacyForm()
  const { step, typed, field } = form

  const submit = (event: SyntheticEvent) => {
    event.preventDefault()
    const { businessName, ownerName, email, password, pin, pinAgain } = typed
    const filledIn = { ...form.pharmacy, businessName, ownerName, email, password, pin, country: 'GH' } as const
    const checked = validateSignupForm(filledIn, signupToday())
    const isPinFine = checked.ok || !checked.problems.pin
    void form.send(
      { kind: 'signUp', form: filledIn },
      checked,
      isPinFine && pin !== pinAgain ? { pinAgain: t('signup.problem.pinMismatch') } : {},
    )
  }

  const pinField = (name: 'pin' | 'pinAgain') => {
    const { onChange, ...pin } = field(name)
    return {
      type: 'password',
      inputMode: 'numeric',
      ...pin,
      onChange: (text: string) => onChange(pinDigits(text)),
    } as const
  }

  return (
    <form className="welcome-form" ref={step.form} noValidate onSubmit={submit}>
      <header>
        <h1>{t('signup.title')}</h1>
        <p className="intro">{t('signup.intro')}</p>
      </header>
      <fieldset disabled={step.busy}>
        <legend>{t('signup.sectionPharmacy')}</legend>
        <FormField
          label={t('signup.businessName')}
          help={t('signup.businessNameHelp')}
          wide
          autoFocus
          maxLength={80}
          {...field('businessName')}
        />
        <FormField label={t('signup.pharmacyName')} maxLength={48} {...field('pharmacyName')} />
        <RegionField disabled={step.busy} {...field('region')} />
        <FormField label={t('signup.town')} maxLength={60} {...field('town')} />
        <FormField label={t('signup.area')} help={t('signup.areaHint')} maxLength={60} {...field('area')} />
        <FormField
          label={t('signup.phone')}
          help={t('signup.phoneHelp')}
          type="tel"
          maxLength={20}
          {...field('phone')}
        />
        <div className="labelled">
          <b>{t('signup.country')}</b>
          <p className="fixed-value">
            {t('signup.countryGhana')}
            <Icon name="lock" size={16} />
          </p>
          <p className="help">{t('signup.countryHelp')}</p>
        </div>
      </fieldset>
      <fieldset disabled={step.busy}>
        <legend>{t('signup.sectionOwner')}</legend>
        <FormField label={t('signup.ownerName')} wide maxLength={60} {...field('ownerName')} />
        <FormField label={t('signup.email')} type="email" {...field('email')} />
        <FormField
          label={t('signup.password')}
          help={t('signup.passwordHelp')}
          type="password"
          maxLength={128}
          {...field('password')}
        />
        <FormField label={t('signup.pin')} help={t('signup.pinHelp')} {...pinField('pin')} />
        <FormField label={t('signup.pinAgain')} {...pinField('pinAgain')} />
      </fieldset>
      <Registrations form={form} />
      <PanelFoot step={step} submit={step.busy ? t('signup.submitting') : t('signup.submit')} />
    </form>
  )
}
