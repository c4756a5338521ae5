import { t } from '../../../shared/texts/index.ts'
import { writerClient } from '../../kit/clients/writer-client.ts'
import { refuseForm } from '../../kit/inputs/sending.ts'
import type { Session } from '../session.ts'

/** Finds the product of a barcode that was scanned into a form's find box. Refuses the form when there is none. */
export const scannedProduct = async (gtin: string) => {
  const scanned = await writerClient.query({ type: 'productByBarcode', gtin })
  if (!scanned) return refuseForm(t('scan.unknown', { gtin }))
  return 'sizesDiffer' in scanned ? scanned.sizesDiffer.product : scanned.product
}

/** Said in a form's find box when no product has the typed name: how it can be added, or by whom. */
export const noProductText = (text: string, { permissions }: Session): string =>
  t(permissions.includes('editStockItems') ? 'search.addMissing' : 'search.missingNotAllowed', { text })
