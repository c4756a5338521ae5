/** The two widths of paper that receipt printers take. */
import { type Bitmap, bitmapFromBase64 } from './bitmap.ts'
import { FOOTER_58MM, FOOTER_80MM } from './footers.ts'

export const PAPERS = ['80mm', '58mm'] as const
export type Paper = (typeof PAPERS)[number]

interface PaperLayout {
  /** Characters on a line. */
  columns: number
  /** Across the printable width. */
  dots: number
  /** The picture at the end of every document. */
  footer: Bitmap
}

export const PAPER_LAYOUT: Readonly<Record<Paper, PaperLayout>> = {
  '80mm': { columns: 48, dots: 576, footer: bitmapFromBase64(576, 64, FOOTER_80MM) },
  '58mm': { columns: 32, dots: 384, footer: bitmapFromBase64(384, 46, FOOTER_58MM) },
}
