import { t } from '../../../../shared/texts/index.ts'
import { type RowOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { formatDay } from '../../../kit/formats/days.ts'
import { nameAndStrength } from '../../../kit/formats/labels.ts'
import { monthFromTyped } from '../../../kit/formats/typed-months.ts'
import { MonthField } from '../../../kit/inputs/field.tsx'
import { FormDrawer } from '../../../kit/inputs/form-drawer.tsx'
import { refuseForm } from '../../../kit/inputs/sending.ts'
import { useForm } from '../../../kit/inputs/use-form.ts'
import { batchLabel } from '../batch-words.ts'

interface AddExpiryProps {
  batch: RowOf<'unknownExpiry'>
  onDone: (text: string) => void
  onCancel: () => void
}

/** Adds a batch's expiry, as it is printed on the pack. */
export const AddExpiry = ({ batch, onDone, onCancel }: AddExpiryProps) => {
  const form = useForm({ expiry: '' }, { otherProblem: 'stock.failed', boxOf: () => 'expiry' })
  const name = nameAndStrength(batch)
  const label = batchLabel(batch)

  const save = () =>
    form.send(
      async () => {
        const expiry = monthFromTyped(form.typed.expiry)
        if (expiry === null) return refuseForm(t('addExpiry.pick'), 'expiry')
        return writerClient.execute({ type: 'addBatchExpiry', batchId: batch.batchId, expiry })
      },
      ({ expiry }) => onDone(t('unknown.added', { batch: label, name, date: formatDay(expiry) })),
    )

  return (
    <FormDrawer
      form={form}
      title={t('addExpiry.title', { name })}
      intro={t('addExpiry.intro', { batch: label })}
      confirmLabel={t('addExpiry.save')}
      cancelLabel={t('check.back')}
      onConfirm={save}
      onCancel={onCancel}
    >
      <MonthField label={t('addExpiry.month')} {...form.box('expiry')} />
    </FormDrawer>
  )
}
