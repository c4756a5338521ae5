/** The first price of a pack. It stays for good once it stands, so wherever one is asked for it is asked for in the same words. */
import { type ComponentProps, type ReactNode, useEffect, useRef } from 'react'
import { type PlainMessageKey, t } from '../../../shared/texts/index.ts'
import { isBarcode } from '../../kit/formats/barcode.ts'
import { CURRENCY } from '../../kit/formats/country.ts'
import { formatLocalMoney, parseMoney } from '../../kit/formats/money.ts'
import { AmountField } from '../../kit/inputs/field.tsx'
import { preventDefaultHandler } from '../../kit/inputs/focus.ts'
import { FormDrawer } from '../../kit/inputs/form-drawer.tsx'
import { KeyCap } from '../../kit/inputs/key-cap.tsx'
import { refuseForm } from '../../kit/inputs/sending.ts'
import { useForm } from '../../kit/inputs/use-form.ts'
import { GOES_ON_MS, pressNow, READ_MS } from '../../kit/keys/presses.ts'
import { onDropped } from '../../kit/keys/rules/dropped.ts'
import { packOptionText } from './local-product.ts'
import { PlaceKeys } from './place-keys.ts'
import './first-price.css'

interface FirstPriceFieldProps extends Omit<ComponentProps<typeof AmountField>, 'label' | 'help' | 'value'> {
  packLevel: string
  value: string
}

/** Says what was typed as money: whoever types 850 for 8.50 sees it before it stands. */
export const FirstPriceField = ({ packLevel, ...box }: FirstPriceFieldProps) => {
  const price = parseMoney(box.value, CURRENCY)
  return (
    <AmountField
      label={t('start.price', { packLevel })}
      placeholder={t('start.pricePlaceholder')}
      help={
        price === null ? (
          t('start.stays')
        ) : (
          <b className="first-price-typed">{t('start.staysAt', { price: formatLocalMoney(price) })}</b>
        )
      }
      {...box}
    />
  )
}

interface PackLevel {
  name: string
  baseUnits: number
}

interface FirstPriceProps<Priced> {
  title: string
  intro?: string
  baseUnit: string
  /** The packs that can be priced. */
  packLevels: readonly PackLevel[]
  packLevel: string
  onPack: (packLevel: string) => void
  /** Records the price. */
  record: (price: number) => Promise<Priced>
  otherProblem: PlainMessageKey
  confirmLabel: string
  busyLabel: string
  cancelLabel: string
  /** As in `ModalDialog`. */
  unasked?: 'line' | 'sale'
  onPriced: (priced: Priced) => void
  onCancel: () => void
  children?: ReactNode
}

export const FirstPrice = <Priced,>(props: FirstPriceProps<Priced>) => {
  const { baseUnit, packLevels, packLevel, onPack, record, otherProblem, onPriced, children, ...drawer } = props
  const refusedScan = (): string => {
    // The number before a scan is the count of that product.
    form.change({ price: '' })
    return t('start.scannedIntoPrice')
  }
  const form = useForm({ price: '' }, { otherProblem, boxOf: () => 'price', scanned: refusedScan })
  /**
   * Whoever pays by heart hasn't seen that a price is asked for: after F1 or Enter, the next number may be the customer's money,
   * however long they wait for it.
   */
  const mayBeMoney = useRef(false)
  const isAtSale = drawer.unasked === 'sale'
  /** The price that was asked about, and when Enter was pressed for it last. */
  const doubted = useRef<{ price: number; at: number } | null>(null)
  useEffect(
    () =>
      onDropped(() => {
        const { key, at, before } = pressNow('')
        // Enter also ends what went nowhere, and many people press it twice.
        const pays = key === 'Enter' ? before && at > before.at + READ_MS : /^F\d+$/.test(key)
        if (!pays) return
        mayBeMoney.current = isAtSale
        doubted.current = null
      }),
    [isAtSale],
  )

  const readPrice = (): number => {
    const text = form.typed.price
    if (isBarcode(text)) return refuseForm(refusedScan(), 'price')
    const price = parseMoney(text, CURRENCY)
    if (price === null) {
      if (text === '') mayBeMoney.current = isAtSale
      return refuseForm(t('start.priceNeeded'), 'price')
    }
    if (!mayBeMoney.current) return price
    const asked = doubted.current
    const { at } = pressNow('Enter')
    // Many people press Enter twice, and nobody has read the question so soon.
    if (asked && (price !== asked.price || at > asked.at + GOES_ON_MS)) return price
    doubted.current = { price, at }
    return refuseForm(t('start.maybeMoney', { price: formatLocalMoney(price) }), 'price')
  }

  return (
    <FormDrawer {...drawer} form={form} onConfirm={() => form.send(async () => record(readPrice()), onPriced)}>
      {children}
      <PackChoice
        baseUnit={baseUnit}
        packLevels={packLevels}
        picked={packLevel}
        disabled={form.busy}
        onPick={name => {
          onPack(name)
          form.change({})
          form.focus('price')
        }}
      />
      <FirstPriceField large packLevel={packLevel} {...form.box('price')} />
    </FormDrawer>
  )
}

interface PackChoiceProps {
  baseUnit: string
  packLevels: readonly PackLevel[]
  picked: string
  disabled: boolean
  onPick: (packLevel: string) => void
}

/** Which pack of a product gets a price. The focus stays in the box for the price. */
const PackChoice = ({ baseUnit, packLevels, picked, disabled, onPick }: PackChoiceProps) => (
  <fieldset className="choice-row" disabled={disabled} onMouseDown={preventDefaultHandler}>
    <legend>{t('start.packLevel')}</legend>
    {packLevels.map((packLevel, place) => (
      <button
        key={packLevel.name}
        type="button"
        className="chip"
        aria-pressed={packLevel.name === picked}
        onClick={() => onPick(packLevel.name)}
      >
        {packOptionText(packLevel, baseUnit)}
        {place < 9 && <KeyCap>{t('groups.keyCap', { digit: place + 1 })}</KeyCap>}
      </button>
    ))}
    <PlaceKeys
      onPlace={place => {
        const packLevel = packLevels[place]
        if (packLevel && !disabled) onPick(packLevel.name)
      }}
    />
  </fieldset>
)
