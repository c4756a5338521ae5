/** Fields that signing up and adding a pharmacy have in common. */
import { ghanaCountryPack } from '@corvessa/country-pack-ghana'
import { useId } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { ChoicePicker } from '../../kit/inputs/choice-picker.tsx'
import { FieldNote, FormField, YesNoQuestion } from './form-field.tsx'
import { type PharmacyForm, signupToday } from './pharmacy-form.ts'

/**
 * Built once, when the module loads, as the pack's regions don't depend on the form. The picker
 * hands back the region's key, and the name is only shown.
 */
const REGION_CHOICES = ghanaCountryPack.regions.map(({ key, name }) => ({ value: key, label: name }))

interface RegionFieldProps {
  value: string
  onChange: (region: string) => void
  problem: string | undefined
  disabled: boolean
}

/**
 * The id ties the parts together: the heading names the group, and the same id with `-note` links
 * the picker to the text of its problem. The picker gets that link only while there is a problem,
 * so it doesn't point to a note that isn't drawn.
 */
export const RegionField = ({ value, onChange, problem, disabled }: RegionFieldProps) => {
  const id = useId()
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would stand apart from the boxes beside it
    <div className="labelled" role="group" aria-labelledby={id}>
      <b id={id}>{t('signup.region')}</b>
      <ChoicePicker
        label={t('signup.region')}
        placeholder={t('signup.regionPlaceholder')}
        choices={REGION_CHOICES}
        value={value}
        onChange={onChange}
        disabled={disabled}
        problemId={problem && `${id}-note`}
      />
      <FieldNote id={`${id}-note`} problem={problem} />
    </div>
  )
}

/** Asks whether the pharmacy is registered for VAT, and whether the Owner is a pharmacist. */
export const Registrations = ({ form }: { form: PharmacyForm }) => {
  // The boxes under a question appear only after "Yes", as an answer of null hides them just like
  // "No". Their texts live in the form's state, not here, so they come back after "Yes", "No",
  // "Yes". While a question is unanswered its problem shows under the question, and after that
  // under its first box.
  const { field, vatQuestion, pharmacistQuestion, step } = form
  return (
    <fieldset disabled={step.busy}>
      <legend>{t('signup.sectionRegistrations')}</legend>
      <YesNoQuestion question={t('signup.vatQuestion')} {...vatQuestion} />
      {vatQuestion.answer && (
        <>
          <FormField label={t('signup.vatTin')} help={t('signup.vatTinHelp')} maxLength={20} {...field('vatTin')} />
          <FormField label={t('signup.vatDate')} latestDay={signupToday()} {...field('vatRegisteredOn')} />
        </>
      )}
      <YesNoQuestion question={t('signup.pharmacistQuestion')} {...pharmacistQuestion} />
      {pharmacistQuestion.answer && (
        <FormField
          label={t('signup.registrationNumber')}
          help={t('signup.registrationHelp')}
          wide
          maxLength={30}
          {...field('registrationNumber')}
        />
      )}
    </fieldset>
  )
}
