import { useState } from 'react'
import { flushSync } from 'react-dom'
import { t } from '../../../../../shared/texts/index.ts'
import { useKeyHold } from '../../../../kit/keys/use-key-hold.ts'
import { findScanned, type ScanRefused } from '../../scanned-item.ts'
import type { ItemToOpen } from './items-to-open.ts'
import { itemToOpen } from './use-items-to-open.ts'

/** The latest scan: why it was refused, also while its barcode is being linked to a pack, and then which pack it stands for. */
type Scan = { state: 'refused' | 'linking'; refused: ScanRefused; gtin: string } | { state: 'linked'; text: string }

interface OpeningScanOptions {
  /** Shows the scanned item, to be counted. Answers a problem if the count of the item before it wasn't recorded. */
  onFound: (item: ItemToOpen) => ScanRefused | null
  onLinkingClosed: () => void
}

/** Scans one stock item after the other. Keys typed while a barcode is looked up go to the item that it finds. */
export const useOpeningScan = ({ onFound, onLinkingClosed }: OpeningScanOptions) => {
  const keyHold = useKeyHold({ withClicksOn: () => true })
  const [scan, setScan] = useState<Scan | null>(null)
  const linking = scan?.state === 'linking' ? scan.gtin : null

  /** Looks a barcode up. `linked` is the text to show when it has just been linked to a pack. */
  const lookUp = (gtin: string | null, linked: string | null = null): void => {
    setScan(null)
    if (gtin === null) {
      setScan({ state: 'refused', refused: { problem: t('scan.misread'), linkable: false }, gtin: '' })
      return
    }
    void keyHold.whileAsking(async () => {
      const found = await findScanned(gtin)
      if ('problem' in found) {
        return () => {
          // The number typed after the scan would go into the search, and find another stock item.
          keyHold.dropNumber()
          setScan({ state: 'refused', refused: found, gtin })
        }
      }
      const item = await itemToOpen(found.product)
      return () => {
        if (item.counted) keyHold.dropNumber()
        const refused = onFound(item)
        if (refused) setScan({ state: 'refused', refused, gtin })
        else if (linked !== null) setScan({ state: 'linked', text: linked })
      }
    })
  }

  const closeLinking = (): void => {
    flushSync(() => setScan(now => (now?.state === 'linking' ? { ...now, state: 'refused' } : now)))
    onLinkingClosed()
  }

  return {
    refused: scan === null || scan.state === 'linked' ? null : scan.refused,
    linked: scan?.state === 'linked' ? scan.text : null,
    /** The barcode that is being linked. */
    linking,
    lookUp,
    link: (): void => setScan(now => (now?.state === 'refused' ? { ...now, state: 'linking' } : now)),
    closeLinking,
    onLinked: (text: string): void => {
      closeLinking()
      lookUp(linking, text)
    },
    /** Clears what the screen says of the last scan. */
    forget: (): void => setScan(null),
  }
}
