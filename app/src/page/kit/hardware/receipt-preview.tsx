import { bitmapDataUrl, PAPER_LAYOUT, type Paper, type PrintedItem, readEscPos } from '@corvessa/receipt'
import { t } from '../../../shared/texts/index.ts'
import './receipt-preview.css'

interface ReceiptPreviewProps {
  /** The bytes that are sent to the printer. */
  bytes: Uint8Array
  paper: Paper
  label: string
}

/** A strip of paper as the printer makes it, character by character. */
export const ReceiptPreview = ({ bytes, paper, label }: ReceiptPreviewProps) => {
  const items = readEscPos(bytes)
  const { columns } = PAPER_LAYOUT[paper]
  const kicks = items.some(({ kind }) => kind === 'drawer')
  return (
    <figure className="preview" aria-label={label}>
      <div className="strip-of-paper">
        <div className="printed" style={{ width: `${columns}ch` }}>
          {items.map((item, place) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the bytes are read as a whole
            <ReceiptPreviewLine key={place} item={item} paper={paper} />
          ))}
        </div>
      </div>
      <figcaption className="help">
        {t('receipts.previewCaption', { paper, columns })}
        {kicks && ` ${t('receipts.previewKicks')}`}
      </figcaption>
    </figure>
  )
}

const ReceiptPreviewLine = ({ item, paper }: { item: PrintedItem; paper: Paper }) => {
  switch (item.kind) {
    case 'text': {
      const { text, align, bold, width, height } = item
      return (
        <p className={bold ? 'printed-bold' : undefined} style={{ textAlign: align, height: `${height}lh` }}>
          <span style={{ transform: `scale(${width}, ${height})`, transformOrigin: `top ${align}` }}>{text}</span>
        </p>
      )
    }
    case 'image': {
      const { align, bitmap } = item
      return (
        <p style={{ textAlign: align }}>
          <img
            alt=""
            src={bitmapDataUrl(bitmap)}
            style={{ width: `${(bitmap.width / PAPER_LAYOUT[paper].dots) * 100}%` }}
          />
        </p>
      )
    }
    case 'feed':
      return <div style={{ height: `${item.lines}lh` }} />
    default:
      return null
  }
}
