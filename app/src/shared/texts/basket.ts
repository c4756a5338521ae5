import type { Family } from './family.ts'

export const basket = {
  'basket.label': 'Basket',
  'basket.empty': 'Tap a tile, type or scan to start a Sale',
  'basket.oneLine': '1 line',
  'basket.lines': '{count} lines',
  'basket.total': 'Total',
  'basket.increase': 'One more {packLevel} of {name}',
  'basket.decrease': 'One fewer {packLevel} of {name}',
  'basket.editQuantity': 'Type a new quantity of {packLevel} of {name}',
  'basket.quantityInput': 'Quantity of {packLevel} of {name}',
  'basket.linePrice': '{packLevel}, {price}',
  'basket.pricesChanged': 'Another price since it went into the basket: {names}. Check the new total.',
  'basket.oversold': 'Only {quantity} {baseUnit} on record. It will still sell.',
} as const satisfies Family<'basket'>
