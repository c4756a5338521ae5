import { buyerNameOf, isBlank, tinOf } from '@corvessa/domain-core/rules'
import { t } from '../../../../../shared/texts/index.ts'
import { Field } from '../../../../kit/inputs/field.tsx'
import { FormDrawer } from '../../../../kit/inputs/form-drawer.tsx'
import { refuseForm } from '../../../../kit/inputs/sending.ts'
import { useForm } from '../../../../kit/inputs/use-form.ts'
import type { Buyer } from '../sale-state.ts'

interface BuyerDetailsProps {
  buyer: Buyer | null
  /** Null takes them off the receipt. */
  onBuyer: (buyer: Buyer | null) => void
  onBack: () => void
}

/** Whom the receipt names, for a business that buys at the counter. */
export const BuyerDetails = ({ buyer, onBuyer, onBack }: BuyerDetailsProps) => {
  const form = useForm({ name: buyer?.name ?? '', tin: buyer?.tin ?? '' })
  const { name, tin } = form.typed
  const named = buyerNameOf(name)
  const numbered = isBlank(tin) ? null : tinOf(tin)
  const tinWrong = !isBlank(tin) && numbered === null && t('buyer.tinProblem')
  const problemOf = (box: keyof typeof form.typed) => form.wrongBox === box && form.problem

  const read = async (): Promise<Buyer> => {
    if (named === null) return refuseForm(t('buyer.nameProblem'), 'name')
    if (tinWrong) return refuseForm(tinWrong, 'tin')
    return { name: named, tin: numbered }
  }

  return (
    <FormDrawer
      form={form}
      className="buyer-boxes"
      title={t('buyer.title')}
      intro={t('buyer.intro')}
      confirmLabel={t('buyer.save')}
      cancelLabel={t('buyer.back')}
      onConfirm={() => form.send(read, onBuyer)}
      onCancel={onBack}
      onBackdropClick={onBack}
    >
      <Field
        label={t('buyer.name')}
        help={t('buyer.nameHelp')}
        problem={problemOf('name')}
        maxLength={100}
        {...form.box('name')}
      />
      <Field
        label={t('buyer.tin')}
        note={t('buyer.optional')}
        help={t('buyer.tinHelp')}
        problem={problemOf('tin') || tinWrong}
        maxLength={30}
        {...form.box('tin')}
      />
      {buyer && (
        <button type="button" className="button button-quiet buyer-remove" onClick={() => onBuyer(null)}>
          {t('buyer.remove')}
        </button>
      )}
    </FormDrawer>
  )
}
