import { useId, useRef, useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { CURRENCY } from '../../../kit/formats/country.ts'
import { FormDrawer } from '../../../kit/inputs/dialogs.tsx'
import { Field } from '../../../kit/inputs/field.tsx'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { refuseForm, useSending } from '../../../kit/inputs/sending.ts'
import { useRefusedScan } from '../../../kit/keys/use-refused-scan.ts'
import { type AccountDone, accountDone } from './account-done.ts'
import { type CreditAccount, creditAccountFields, creditAccountFormOf } from './credit-account-fields.ts'

const { execute } = writerClient

const BOX_OF_PROBLEM = { nameNeeded: 'name', limitUnreadable: 'limit' }

interface CreditAccountFormProps {
  /** Null adds one. */
  account: CreditAccount | null
  canSetLimits: boolean
  onSaved: (done: AccountDone) => void
  onCancel: () => void
}

export const CreditAccountForm = ({ account, canSetLimits, onSaved, onCancel }: CreditAccountFormProps) => {
  const id = useId()
  const nameBox = useRef<HTMLInputElement>(null)
  const [form, setForm] = useState(() => creditAccountFormOf(account))
  const { busy, problem, wrongBox, formRef, say, send } = useSending({
    otherProblem: 'error.tillOther',
    boxOf: code => (code === 'creditAccountNameTaken' ? 'name' : ''),
  })
  useRefusedScan(() => say(t('rx.scanned')))

  const save = async (): Promise<AccountDone> => {
    const checked = creditAccountFields(form, account)
    if (checked.problem !== null) {
      return refuseForm(t(`accountForm.${checked.problem}`), BOX_OF_PROBLEM[checked.problem])
    }
    const { name, changed } = checked
    if (account) {
      const { creditAccountId } = account
      await execute({ type: 'changeCreditAccount', creditAccountId, ...changed })
      return accountDone(creditAccountId, t('creditScreen.saved'))
    }
    const { creditAccountId } = await execute({ type: 'addCreditAccount', ...changed, name })
    return accountDone(creditAccountId, t('creditScreen.saved'))
  }

  const box = (name: keyof typeof form) => ({
    value: form[name],
    readOnly: busy,
    invalid: wrongBox === name,
    onChange: (text: string) => {
      setForm({ ...form, [name]: text })
      say(null)
    },
  })
  const optional = (label: string) => (
    <>
      {label} <span className="help">{t('accountForm.optional')}</span>
    </>
  )

  const saveLabel = t(account ? 'accountForm.save' : 'accountForm.add')
  return (
    <FormDrawer
      id={id}
      title={account ? t('accountForm.editTitle', { name: account.name }) : t('accountForm.addTitle')}
      intro={t('accountForm.intro')}
      error={problem}
      busy={busy}
      confirmLabel={busy ? t('accountForm.saving') : saveLabel}
      cancelLabel={t('accountForm.cancel')}
      initialFocus={nameBox}
      onConfirm={() => send(save, onSaved)}
      onCancel={onCancel}
    >
      <div className="dialog-fields account-boxes" ref={formRef}>
        <Field
          ref={nameBox}
          label={t('accountForm.name')}
          placeholder={t('accountForm.namePlaceholder')}
          maxLength={80}
          {...box('name')}
        />
        <Field label={optional(t('accountForm.phone'))} inputMode="tel" maxLength={20} {...box('phone')} />
        <Field label={optional(t('accountForm.tin'))} help={t('accountForm.tinHelp')} maxLength={20} {...box('tin')} />
        <LimitBox canSetLimits={canSetLimits} {...box('limit')} />
      </div>
    </FormDrawer>
  )
}

interface LimitBoxProps {
  canSetLimits: boolean
  value: string
  readOnly: boolean
  invalid: boolean
  onChange: (text: string) => void
}

const LimitBox = ({ canSetLimits, value, readOnly, invalid, onChange }: LimitBoxProps) => {
  const id = useId()
  return (
    <div className="labelled">
      <label htmlFor={id}>{t('accountForm.limit')}</label>
      <div className="amount account-limit">
        {CURRENCY.code}
        <input
          id={id}
          inputMode="decimal"
          autoComplete="off"
          placeholder={t('accountForm.limitPlaceholder')}
          disabled={!canSetLimits}
          readOnly={readOnly}
          aria-invalid={invalid}
          aria-describedby={canSetLimits ? undefined : `${id}-help`}
          value={value}
          onChange={event => onChange(event.target.value)}
        />
      </div>
      {!canSetLimits && (
        <span className="key-hint" id={`${id}-help`}>
          <Icon name="lock" size={14} />
          {t('accountForm.limitManager')}
        </span>
      )}
    </div>
  )
}
