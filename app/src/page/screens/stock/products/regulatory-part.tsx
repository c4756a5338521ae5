import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { MEDICINE_CLASSES, productTakesClass, TAX_CATEGORIES } from '../../../kit/formats/country.ts'
import { labelOf } from '../../../kit/formats/labels.ts'
import { CheckField, SelectField } from '../../../kit/inputs/field.tsx'
import { LockedLine } from '../../../kit/inputs/notice.tsx'
import { useForm } from '../../../kit/inputs/use-form.ts'
import { DeedNotice } from '../../../kit/reads/deed-notice.tsx'
import type { ProductPartProps } from './product-part.ts'

const optionsOf = (prefix: string, values: readonly string[], none: string) => [
  { value: '', label: none },
  ...values.map(value => ({ value, label: labelOf(prefix, value) })),
]

/**
 * The medicine class and the other legal attributes. They can be changed for the pharmacy's own products. For the others they
 * come from the catalogue.
 */
export const RegulatoryPart = ({ product, canEdit, busy, onChange, saidAt }: ProductPartProps) => {
  const { productId, controlled, precursor } = product
  const form = useForm({
    medicineClass: product.medicineClass ?? '',
    controlled,
    precursor,
    taxCategory: product.taxCategory ?? '',
  })
  const [saving, setSaving] = useState(false)
  const locked = product.source === 'catalogue'
  const fixed = { disabled: locked || !canEdit, readOnly: saving }
  const { medicineClass, taxCategory, ...marks } = form.changed
  const said = saidAt('details')

  const save = async () => {
    const attributes = {
      ...marks,
      ...(medicineClass !== undefined && { medicineClass: medicineClass || null }),
      ...(taxCategory !== undefined && { taxCategory: taxCategory || null }),
    }
    const set = () => writerClient.execute({ type: 'setRegulatoryAttributes', productId, ...attributes })
    setSaving(true)
    if (await onChange('details', set, t('products.saved'))) form.forget()
    setSaving(false)
  }

  return (
    <section className="part" ref={form.formRef} onChange={() => said.deeds.forget(said.at)}>
      <h2>{t('products.regulatory')}</h2>
      {locked && <LockedLine>{t('products.locked')}</LockedLine>}
      {!locked && canEdit && <p className="help">{t('products.editable')}</p>}
      {!locked && !canEdit && <LockedLine>{t('products.noPermission')}</LockedLine>}
      {productTakesClass(product) && (
        <>
          <SelectField
            label={t('products.medicineClass')}
            options={optionsOf(
              'medicineClass',
              MEDICINE_CLASSES,
              t(locked ? 'products.unconfirmed' : 'products.notSet'),
            )}
            {...form.box('medicineClass')}
            {...fixed}
          />
          <div className="wide">
            <CheckField label={t('products.controlled')} {...form.box('controlled')} {...fixed} />
            <CheckField label={t('products.precursor')} {...form.box('precursor')} {...fixed} />
          </div>
        </>
      )}
      <SelectField
        label={t('products.taxCategory')}
        options={optionsOf('taxCategory', TAX_CATEGORIES, t('products.notSet'))}
        {...form.box('taxCategory')}
        {...fixed}
      />
      {!locked && canEdit && (
        <div className="buttons">
          <button
            type="button"
            className="button"
            disabled={busy || Object.keys(form.changed).length === 0}
            onClick={() => void save()}
          >
            {t(saving ? 'products.saving' : 'products.save')}
          </button>
          <DeedNotice {...said} />
        </div>
      )}
    </section>
  )
}
