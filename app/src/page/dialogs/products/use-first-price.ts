import { type PlainMessageKey, t } from '../../../shared/texts/index.ts'
import { isBarcode } from '../../kit/formats/barcode.ts'
import { CURRENCY } from '../../kit/formats/country.ts'
import { parseMoney } from '../../kit/formats/money.ts'
import { refuseForm } from '../../kit/inputs/sending.ts'
import { useForm } from '../../kit/inputs/use-form.ts'

/** The form of a first price. It stays for good once it stands, so no scan may leave anything in the box. */
export const useFirstPrice = (otherProblem: PlainMessageKey) => {
  const refusedScan = (): string => {
    // The number before a scan is the count of that product.
    form.change({ price: '' })
    return t('start.scannedIntoPrice')
  }
  const form = useForm({ price: '' }, { otherProblem, boxOf: () => 'price', scanned: refusedScan })
  return {
    form,
    /** Refuses the form where no price was typed. */
    readPrice: (): number => {
      const text = form.typed.price
      if (isBarcode(text)) return refuseForm(refusedScan(), 'price')
      return parseMoney(text, CURRENCY) ?? refuseForm(t('start.priceNeeded'), 'price')
    },
  }
}
