import type { Family } from './family.ts'

export const start = {
  'start.title': 'Start selling {name}',
  'start.introPack': 'This pack has no price here yet. Type its selling price to add it to this Sale.',
  'start.intro': 'Not stocked here yet. Choose how it is sold and type its selling price to add it to this Sale.',
  'start.noPin': 'No PIN needed. Your price is recorded against you.',
  'start.packLevel': 'Sold by',
  'start.packOption': '{packLevel} ({baseUnits} {baseUnit})',
  'start.price': 'Selling price of one {packLevel}',
  'start.stays': 'It can’t be changed later.',
  'start.staysAt': '{price}, and it can’t be changed later.',
  'start.pricePlaceholder': 'e.g. 12.50',
  'start.back': 'Back',
  'start.confirm': 'Add {quantity} {packLevel}',
  'start.saving': 'Adding…',
  'start.scannedIntoPrice': 'That was a barcode, not a price. Type the selling price.',
  'start.maybeMoney':
    'Does it sell for {price}? Then press Enter again. If that is the customer’s money, type the price.',
  'start.priceNeeded': 'Type the selling price, like 12 or 12.50',
} as const satisfies Family<'start'>
