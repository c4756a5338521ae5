import type { CheckedForm } from '@corvessa/cloud/signup-form'
import { useState } from 'react'
import type { AddPharmacyForm, DeviceCall, SetupFailure } from '../../../shared/device-setup.ts'
import { t } from '../../../shared/texts/index.ts'
import { useDeviceStep } from '../../kit/inputs/device-step.ts'
import { type ProblemTexts, problemTexts } from './form-problems.ts'

const SIGNUP_FORM_EMPTY = {
  businessName: '',
  pharmacyName: '',
  town: '',
  region: '',
  area: '',
  phone: '',
  ownerName: '',
  email: '',
  password: '',
  pin: '',
  pinAgain: '',
  vatTin: '',
  vatRegisteredOn: '',
  registrationNumber: '',
}

type TypedField = keyof typeof SIGNUP_FORM_EMPTY

/** The latest day on which a pharmacy can have been registered for VAT. */
export const signupToday = (): string => new Date().toISOString().slice(0, 10)

export type PharmacyForm = ReturnType<typeof usePharmacyForm>

/**
 * The state of a form about a new pharmacy: the texts typed, the answers to two questions, and what is wrong. The form is sent
 * as it was typed, not as the check cleaned it.
 */
export const usePharmacyForm = (filledIn: Partial<typeof SIGNUP_FORM_EMPTY> = {}) => {
  const step = useDeviceStep()
  const [typed, setTyped] = useState({ ...SIGNUP_FORM_EMPTY, ...filledIn })
  const [vatRegistered, setVatRegistered] = useState<boolean | null>(null)
  const [isPharmacist, setIsPharmacist] = useState<boolean | null>(null)
  const [problems, setProblems] = useState<ProblemTexts>({})

  const changed = (...fields: TypedField[]) => {
    setProblems({ ...problems, ...Object.fromEntries(fields.map(field => [field, undefined])) })
    step.say(null)
  }

  const { pharmacyName, town, region, area, phone, vatTin, vatRegisteredOn, registrationNumber } = typed
  const pharmacy: AddPharmacyForm = {
    pharmacyName,
    town,
    region,
    area,
    phone,
    vat: vatRegistered ? { tin: vatTin, registeredOn: vatRegisteredOn } : null,
    pharmacist: isPharmacist ? { registrationNumber } : null,
  }

  const mark = ({ code, problems: found = {} }: SetupFailure) => {
    if (code === 'invalidForm') setProblems(problemTexts(found))
    if (code === 'emailTaken') setProblems({ email: t('welcome.emailTaken') })
  }

  return {
    step,
    typed,
    /** The answers that signing up and adding a pharmacy have in common. */
    pharmacy,
    field: (name: TypedField) => ({
      value: typed[name],
      problem: problems[name],
      onChange: (text: string) => {
        setTyped({ ...typed, [name]: text })
        changed(name)
      },
    }),
    vatQuestion: {
      answer: vatRegistered,
      problem: problems.vatTin,
      onAnswer: (answer: boolean) => {
        setVatRegistered(answer)
        changed('vatTin', 'vatRegisteredOn')
      },
    },
    pharmacistQuestion: {
      answer: isPharmacist,
      problem: problems.registrationNumber,
      onAnswer: (answer: boolean) => {
        setIsPharmacist(answer)
        changed('registrationNumber')
      },
    },
    /** Sends the form. Answers null when something has to be changed first, or the call failed: the form then says what. */
    send: async <Call extends DeviceCall>(call: Call, checked: CheckedForm<unknown>, own: ProblemTexts = {}) => {
      if (step.busy) return null
      const found: ProblemTexts = {
        ...(vatRegistered === null && { vatTin: t('signup.problem.answerVat') }),
        ...(isPharmacist === null && { registrationNumber: t('signup.problem.answerPharmacist') }),
        ...own,
        ...(!checked.ok && problemTexts(checked.problems)),
      }
      if (Object.keys(found).length === 0) return step.ask(call, mark)
      step.refuse(t('welcome.fixFields'), () => setProblems(found))
      return null
    },
  }
}
