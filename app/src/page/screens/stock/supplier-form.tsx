import { SUPPLIER_NAME_MAX, SUPPLIER_NOTES_MAX, SUPPLIER_PHONE_MAX } from '@corvessa/domain-core/rules'
import { useState } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { writerClient } from '../../kit/clients/writer-client.ts'
import { isBarcode } from '../../kit/formats/barcode.ts'
import { Field } from '../../kit/inputs/field.tsx'
import { FormDrawer } from '../../kit/inputs/form-drawer.tsx'
import { refuseForm } from '../../kit/inputs/sending.ts'
import { useForm } from '../../kit/inputs/use-form.ts'
import { readSupplier, type Supplier } from './supplier-reads.ts'

const { execute } = writerClient

export interface SavedSupplier {
  supplierId: string
  name: string
  /** The supplier after saving; null when it couldn't be read. */
  supplier: Supplier | null
}

interface SupplierFormProps {
  /** The supplier to change; null adds a new one. */
  supplier: Supplier | null
  /** The name that was typed already, for a new supplier. */
  name?: string
  onSaved: (saved: SavedSupplier) => void
  onCancel: () => void
}

export const SupplierForm = ({ supplier, name: typedBefore = '', onSaved, onCancel }: SupplierFormProps) => {
  const { name: called = typedBefore, phone, notes } = supplier ?? {}
  const [newId] = useState(() => crypto.randomUUID())
  const form = useForm(
    { name: called, phone: phone ?? '', notes: notes ?? '' },
    { boxOf: code => (code === 'supplierNameTaken' ? 'name' : '') },
  )

  const save = async (): Promise<SavedSupplier> => {
    const name = form.typed.name.trim()
    if (name === '' || isBarcode(name)) return refuseForm(t('supplierForm.nameNeeded'), 'name')
    const { supplierId } =
      supplier ?? (await execute({ type: 'addSupplier', supplierId: newId, ...form.changed, name }))
    if (supplier) await execute({ type: 'changeSupplier', supplierId, ...form.changed })
    return { supplierId, name, supplier: await readSupplier(supplierId) }
  }

  return (
    <FormDrawer
      form={form}
      title={supplier ? t('supplierForm.editTitle', { name: supplier.name }) : t('supplierForm.addTitle')}
      intro={t('supplierForm.intro')}
      confirmLabel={t(supplier ? 'supplierForm.save' : 'supplierForm.add')}
      busyLabel={t('supplierForm.saving')}
      cancelLabel={t('supplierForm.cancel')}
      onConfirm={() => form.send(save, onSaved)}
      onCancel={onCancel}
    >
      <Field
        label={t('supplierForm.name')}
        placeholder={t('supplierForm.namePlaceholder')}
        maxLength={SUPPLIER_NAME_MAX}
        {...form.box('name')}
      />
      <Field
        label={t('supplierForm.phone')}
        note={t('supplierForm.optional')}
        type="tel"
        maxLength={SUPPLIER_PHONE_MAX}
        {...form.box('phone')}
      />
      <Field
        label={t('supplierForm.notes')}
        note={t('supplierForm.optional')}
        placeholder={t('supplierForm.notesPlaceholder')}
        maxLength={SUPPLIER_NOTES_MAX}
        {...form.box('notes')}
      />
    </FormDrawer>
  )
}
