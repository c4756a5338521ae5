import type { PharmacySettings } from '../../people/setting-values.ts'

/** Whether the receipt prints and the drawer opens by themselves after a sale or a return. */
export const receiptActions = (
  { cash, credit }: { cash: number; credit: number },
  receiptPrinting: PharmacySettings['receiptPrinting'],
): { openDrawer: boolean; print: boolean } => ({
  openDrawer: cash > 0,
  // A customer who buys on credit gets on paper what they owe.
  print: receiptPrinting === 'always' || credit > 0,
})

/** The pharmacy's address as receipts show it, made of the town and the area that were typed at the sign-up. */
export const addressOfTown = (town: string, area?: string | null): string => (area?.trim() ? `${town}, ${area}` : town)
