import { CREDIT_ACCOUNT_NAME_MAX, CREDIT_ACCOUNT_PHONE_MAX, TIN_MAX } from '@corvessa/domain-core/rules'
import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { AmountField, Field } from '../../../kit/inputs/field.tsx'
import { FormDrawer } from '../../../kit/inputs/form-drawer.tsx'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { refuseForm } from '../../../kit/inputs/sending.ts'
import { useForm } from '../../../kit/inputs/use-form.ts'
import { type AccountDone, accountDone } from './account-done.ts'
import { type CreditAccount, creditAccountFormOf, withCreditLimit } from './credit-account-fields.ts'

const { execute } = writerClient

interface CreditAccountFormProps {
  /** The account to change; null adds a new one. */
  account: CreditAccount | null
  canSetLimits: boolean
  onSaved: (done: AccountDone) => void
  onCancel: () => void
}

export const CreditAccountForm = ({ account, canSetLimits, onSaved, onCancel }: CreditAccountFormProps) => {
  const [newId] = useState(() => crypto.randomUUID())
  const form = useForm(creditAccountFormOf(account), {
    boxOf: code => (code === 'creditAccountNameTaken' ? 'name' : ''),
  })

  const save = async (): Promise<AccountDone> => {
    const name = form.typed.name.trim()
    if (name === '') return refuseForm(t('accountForm.nameNeeded'), 'name')
    const changed = withCreditLimit(form.changed, account)
    if (!changed) return refuseForm(t('accountForm.limitUnreadable'), 'limit')
    const { creditAccountId } =
      account ?? (await execute({ type: 'addCreditAccount', creditAccountId: newId, ...changed, name }))
    if (account) await execute({ type: 'changeCreditAccount', creditAccountId, ...changed })
    return accountDone(creditAccountId, t('creditScreen.saved'))
  }

  return (
    <FormDrawer
      form={form}
      title={account ? t('accountForm.editTitle', { name: account.name }) : t('accountForm.addTitle')}
      intro={t('accountForm.intro')}
      confirmLabel={t(account ? 'accountForm.save' : 'accountForm.add')}
      busyLabel={t('accountForm.saving')}
      cancelLabel={t('accountForm.cancel')}
      onConfirm={() => form.send(save, onSaved)}
      onCancel={onCancel}
    >
      <Field
        label={t('accountForm.name')}
        placeholder={t('accountForm.namePlaceholder')}
        maxLength={CREDIT_ACCOUNT_NAME_MAX}
        {...form.box('name')}
      />
      <Field
        label={t('accountForm.phone')}
        note={t('accountForm.optional')}
        inputMode="tel"
        maxLength={CREDIT_ACCOUNT_PHONE_MAX}
        {...form.box('phone')}
      />
      <Field
        label={t('accountForm.tin')}
        note={t('accountForm.optional')}
        help={t('accountForm.tinHelp')}
        maxLength={TIN_MAX}
        {...form.box('tin')}
      />
      <AmountField
        label={t('accountForm.limit')}
        placeholder={t('accountForm.limitPlaceholder')}
        disabled={!canSetLimits}
        help={!canSetLimits && <LimitLocked />}
        {...form.box('limit')}
      />
    </FormDrawer>
  )
}

const LimitLocked = () => (
  <span className="key-hint">
    <Icon name="lock" size={14} />
    {t('accountForm.limitManager')}
  </span>
)
