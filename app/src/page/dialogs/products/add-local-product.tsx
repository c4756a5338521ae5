import { useState } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { writerClient } from '../../kit/clients/writer-client.ts'
import { PRODUCT_KINDS } from '../../kit/formats/country.ts'
import { labelOf } from '../../kit/formats/labels.ts'
import { Field, SelectField } from '../../kit/inputs/field.tsx'
import { SideFormDrawer } from '../../kit/inputs/form-drawer.tsx'
import { KeyCap } from '../../kit/inputs/key-cap.tsx'
import { useForm } from '../../kit/inputs/use-form.ts'
import { marks } from '../../kit/keys/marks.ts'
import { useHoldUntilReady, useKeyHold } from '../../kit/keys/use-key-hold.ts'
import { useRead } from '../../kit/reads/use-read.ts'
import {
  ADD_LOCAL_FORM_EMPTY,
  addLocalProductCommand,
  lookAlikeQuery,
  type ProductToStock,
  packOptionText,
  productFullName,
} from './local-product.ts'
import { PlaceKeys } from './place-keys.ts'
import { StockProduct } from './stock-product.tsx'
import { WordPicker } from './word-picker.tsx'
import './add-local-product.css'

interface AddLocalProductProps {
  /** Gets the id of the product that was added, or stocked. */
  onDone: (productId: string) => void
  onCancel: () => void
}

const NO_WORD_LISTS = { forms: [], baseUnits: [], packLevels: [] }

/**
 * Adds a product that the Master Catalogue lacks. Beside the form stand products of the catalogue with a similar name, which
 * can be stocked instead.
 */
const AddLocalProduct = ({ onDone, onCancel }: AddLocalProductProps) => {
  /** The new product's id. It stays the same, so that the product is added once, however often the form is sent. */
  const [productId] = useState(() => crypto.randomUUID())
  const form = useForm(ADD_LOCAL_FORM_EMPTY, { otherProblem: 'stock.failed' })
  const { typed, busy } = form
  const words = useRead(() => writerClient.query({ type: 'productWords' }))
  const known = words.state === 'reading' ? null : (words.value ?? NO_WORD_LISTS)
  const asked = lookAlikeQuery(typed)
  const alike = useRead(
    async () => (asked ? writerClient.query({ type: 'lookAlikeProducts', ...asked }) : []),
    JSON.stringify(asked),
  )
  const alikeRead = alike.state !== 'reading'
  const products = asked ? (alike.latest ?? []) : []
  const waitsForAlike = useHoldUntilReady(useKeyHold({ escapeGoesThrough: true }), alikeRead)
  const [stocking, stock] = useState<ProductToStock | null>(null)

  const add = () => {
    if (waitsForAlike('Enter')) return
    form.send(
      async () => writerClient.execute({ ...addLocalProductCommand(typed), productId }),
      () => onDone(productId),
    )
  }

  const pick = (product: ProductToStock | undefined) => {
    if (!product || product.stockItem || product.packLevels.length === 0 || busy) return
    form.say(null)
    stock(product)
  }

  /** Shows each problem at its box. */
  const box = <Name extends keyof typeof typed>(name: Name) => ({
    ...form.box(name),
    problem: form.wrongBox === name && form.problem,
  })
  const pack = typed.pack.trim()

  return (
    <SideFormDrawer
      form={{ ...form, problem: form.wrongBox === null ? form.problem : null }}
      icon="plus"
      title={t('addLocal.title')}
      confirmLabel={t('addLocal.add')}
      busyLabel={t('addLocal.adding')}
      cancelLabel={t('addLocal.cancel')}
      onConfirm={add}
      onCancel={onCancel}
      beside={
        products.length > 0 && (
          // Enter adds the product only once a person can have read these.
          <section key={products[0]?.productId} className="part" {...marks({ offer: true })}>
            <h2>{t('addLocal.alike')}</h2>
            <div className="list add-local-alike">
              {products.map((product, place) => (
                <button
                  key={product.productId}
                  type="button"
                  className="row"
                  disabled={product.stockItem !== null || busy}
                  onClick={() => pick(product)}
                >
                  <span className="two-lines">
                    <b>{productFullName(product)}</b>
                    <span className="help">
                      {product.packLevels
                        .map(level => packOptionText(level, product.baseUnit))
                        .join(t('list.separator'))}
                    </span>
                  </span>
                  {product.stockItem ? (
                    <span className="tag">{t('addLocal.alikeStocked')}</span>
                  ) : (
                    <KeyCap>{t('groups.keyCap', { digit: place + 1 })}</KeyCap>
                  )}
                </button>
              ))}
            </div>
          </section>
        )
      }
    >
      <Field label={t('addLocal.name')} placeholder={t('addLocal.namePlaceholder')} {...box('name')} />
      <div className="side-by-side">
        <Field
          label={t('addLocal.strength')}
          note={t('addLocal.optional')}
          placeholder={t('addLocal.strengthPlaceholder')}
          {...box('strength')}
        />
        <WordPicker
          label={t('addLocal.form')}
          words={known?.forms}
          placeholder={t('addLocal.formPlaceholder')}
          optional
          {...box('form')}
        />
      </div>
      <div className="side-by-side">
        <WordPicker
          label={t('addLocal.baseUnit')}
          words={known?.baseUnits}
          placeholder={t('addLocal.baseUnitPlaceholder')}
          above
          {...box('baseUnit')}
        />
        <WordPicker
          label={t('addLocal.pack')}
          words={known?.packLevels}
          placeholder={t('addLocal.packPlaceholder')}
          optional
          above
          {...box('pack')}
        />
      </div>
      {pack && (
        <Field
          label={t('addLocal.packHolds', { pack })}
          inputMode="numeric"
          placeholder={t('addLocal.packHoldsPlaceholder')}
          {...box('packHolds')}
        />
      )}
      <SelectField
        label={t('addLocal.kind')}
        options={PRODUCT_KINDS.map(({ key }) => ({ value: key, label: labelOf('productKind', key) }))}
        {...form.box('kind')}
      />
      <PlaceKeys
        onPlace={place => {
          if (alikeRead) pick(products[place])
        }}
      />
      {stocking && (
        <StockProduct
          product={stocking}
          cancelLabel={t('addLocal.back')}
          onDone={onDone}
          onCancel={() => stock(null)}
        />
      )}
    </SideFormDrawer>
  )
}

interface AddLocalProductDrawerProps extends AddLocalProductProps {
  /** A product of the catalogue that isn't stocked yet. The drawer then asks for its price at once. */
  start?: ProductToStock
}

export const AddLocalProductDrawer = ({ start, ...props }: AddLocalProductDrawerProps) =>
  start && start.packLevels.length > 0 ? (
    <StockProduct product={start} cancelLabel={t('addLocal.cancel')} {...props} />
  ) : (
    <AddLocalProduct {...props} />
  )
