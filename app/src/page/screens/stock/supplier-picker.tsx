import { useState } from 'react'
import { flushSync } from 'react-dom'
import { t } from '../../../shared/texts/index.ts'
import { writerClient } from '../../kit/clients/writer-client.ts'
import { formatLocalMoney } from '../../kit/formats/money.ts'
import { FindBox } from '../../kit/inputs/find-box.tsx'
import { Icon } from '../../kit/inputs/icon.tsx'
import { SupplierForm } from './supplier-form.tsx'
import { type PickedSupplier, pickedSupplier } from './supplier-reads.ts'
import './supplier-picker.css'

const SUPPLIER_MATCHES_SHOWN = 6

interface SupplierPickerProps {
  id: string
  label: string
  picked: PickedSupplier | null
  /** Gets null when the supplier is cleared. */
  onChange: (supplier: PickedSupplier | null) => void
  /** The name of the box that gets the focus after a pick. */
  nextField: string
  mayAdd: boolean
  invalid: boolean
  autoFocus?: boolean
}

/** Finds a supplier by the name that is typed, or adds one. It takes no scans. */
export const SupplierPicker = (props: SupplierPickerProps) => {
  const { id, label, picked, onChange, nextField, mayAdd, invalid, autoFocus = false } = props
  /** The typed name of a supplier who is being added. */
  const [adding, add] = useState<string | null>(null)
  const [cleared, setCleared] = useState(false)

  const pick = (supplier: PickedSupplier) => {
    flushSync(() => {
      add(null)
      onChange(pickedSupplier(supplier))
    })
    document.getElementById(nextField)?.focus()
  }

  if (picked) {
    return (
      <div className="labelled" id={id}>
        <b>{label}</b>
        <span className="supplier-picked">
          <Icon name="truck" />
          <b className="cut">{picked.name}</b>
          {picked.balance > 0 && (
            <span className="help">{t('delivery.supplierOwed', { amount: formatLocalMoney(picked.balance) })}</span>
          )}
          <button
            type="button"
            className="clear"
            aria-label={t('delivery.supplierClear')}
            onClick={() => {
              setCleared(true)
              onChange(null)
            }}
          >
            <Icon name="close" size={16} />
          </button>
        </span>
      </div>
    )
  }

  return (
    <>
      <FindBox
        id={id}
        name="supplier"
        label={label}
        labelled
        icon="truck"
        placeholder={t('delivery.supplierPlaceholder')}
        invalid={invalid}
        autoFocus={autoFocus || cleared}
        find={async text => (await writerClient.query({ type: 'suppliers', text, limit: SUPPLIER_MATCHES_SHOWN })).rows}
        idOf={supplier => supplier.supplierId}
        matchLabel={({ name }) => t('delivery.supplierPick', { name })}
        onPick={pick}
        none={name => (mayAdd ? t('delivery.supplierAdd', { name }) : t('delivery.supplierNotAllowed'))}
        onNone={mayAdd ? add : undefined}
      >
        {supplier => supplier.name}
      </FindBox>
      {adding !== null && (
        <SupplierForm
          supplier={null}
          name={adding}
          onSaved={({ supplierId, name, supplier }) => pick(supplier ?? { supplierId, name, balance: 0 })}
          onCancel={() => add(null)}
        />
      )}
    </>
  )
}
