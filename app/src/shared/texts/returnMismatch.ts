import type { Mismatch } from '@corvessa/domain-core/rules'
import type { Family } from './family.ts'

/** How a return differs from its sale. */
export const returnMismatch = {
  'returnMismatch.notOnSale': "the Sale didn't sell that Product or pack",
  'returnMismatch.moreThanSold': 'more returned than the Sale sold',
  'returnMismatch.priceDiffers': 'another price than the Sale charged',
  'returnMismatch.saleVoided': 'the Sale was Voided on another PC',
  'returnMismatch.noMatch': 'no Sale of its Receipt Number arrived within 7 days',
} as const satisfies Family<'returnMismatch'> & Record<`returnMismatch.${Mismatch}`, string>
