/** The few commands of ESC/POS that a document is made of. `readEscPos` reads exactly these back. */
import { type Bitmap, rowBytes } from './bitmap.ts'

export const ESC = 0x1b
export const GS = 0x1d
export const LF = 0x0a

export const ALIGNS = ['left', 'center', 'right'] as const
export type Align = (typeof ALIGNS)[number]

/** The pins of a printer's drawer port that a drawer may hang on. */
export const DRAWER_PINS = [2, 5] as const
export type DrawerPin = (typeof DRAWER_PINS)[number]

export const initialize = (): number[] => [ESC, 0x40]
export const align = (to: Align): number[] => [ESC, 0x61, ALIGNS.indexOf(to)]
export const bold = (on: boolean): number[] => [ESC, 0x45, on ? 1 : 0]
/** So many times as wide and as high as usual. */
export const size = (width: 1 | 2, height: 1 | 2): number[] => [GS, 0x21, (width - 1) * 16 + height - 1]
/** Feeds the paper to the knife first. */
export const cut = (): number[] => [GS, 0x56, 66, 0]

/** A pulse of 50 ms, then 500 ms of rest. */
export const drawerKick = (pin: DrawerPin): Uint8Array => Uint8Array.of(ESC, 0x70, pin === 2 ? 0 : 1, 25, 250)

export const raster = ({ width, height, data }: Bitmap): number[] => {
  const bytes = rowBytes(width)
  return [GS, 0x76, 0x30, 0, bytes & 0xff, bytes >> 8, height & 0xff, height >> 8, ...data]
}
