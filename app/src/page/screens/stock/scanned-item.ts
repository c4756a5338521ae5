/**
 * Finds the stock item of a scanned barcode, for screens where shelves are counted or checked; or the reason why there is
 * none.
 */
import { t } from '../../../shared/texts/index.ts'
import { errorCodeOf, type RowOf, writerClient } from '../../kit/clients/writer-client.ts'
import { errorMessage } from '../../kit/formats/labels.ts'
import { type SizeClash, sizeClashText } from '../size-clash.tsx'

type Found = { product: RowOf<'searchProducts'>; packLevel: string } | ScanRefused

export interface ScanRefused {
  problem: string
  /** Whether linking the barcode to a pack would help. */
  linkable: boolean
  clash?: SizeClash
}

/** A failed query is a refusal too, since the screen says both where the scan was made. */
export const findScanned = async (gtin: string): Promise<Found> => {
  try {
    const scanned = await writerClient.query({ type: 'productByBarcode', gtin })
    if (!scanned) return { problem: t('stock.scanUnknown'), linkable: true }
    if (!('sizesDiffer' in scanned)) return scanned
    const clash = scanned.sizesDiffer
    return { problem: sizeClashText(clash), linkable: clash.why === 'link', clash }
  } catch (error) {
    return { problem: errorMessage(errorCodeOf(error), 'stock.failed'), linkable: false }
  }
}
