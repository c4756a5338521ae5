import { writerClient } from '../clients/writer-client.ts'
import { isBarcode } from '../formats/barcode.ts'

/**
 * Whether a product was scanned where a MoMo Reference belongs: some scanners type no quicker than a person, and a reference
 * that was given can't be changed. A reference may look like a barcode, but not like that of a product.
 */
export const isScannedProduct = async (reference: string): Promise<boolean> => {
  const gtin = reference.trim()
  return isBarcode(gtin) && (await writerClient.query({ type: 'productByBarcode', gtin }).catch(() => null)) !== null
}
