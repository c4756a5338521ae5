import type { Family } from './family.ts'

export const stock = {
  'stock.notYetCounted': 'Not yet counted',
  'stock.views': 'Counts',
  'stock.view.counts': 'Stock Counts',
  'stock.view.opening': 'Opening Count',
  'stock.view.missing': 'Missing Stock',
  'stock.failed': 'That couldn’t be recorded. Please try again.',
  'stock.find': 'Find a Stock Item',
  'stock.findPlaceholder': 'Scan, or type a name',
  'stock.notFound': 'No Stock Item matches “{text}”.',
  'stock.scanNotStocked':
    'That barcode is {name}, which this Pharmacy doesn’t stock yet. Count it at the Opening Count.',
  'stock.scanUnknown': 'That barcode isn’t on record.',
  'stock.count.notWhole': 'Counts are whole numbers.',
  'stock.count.empty': 'Type how many are on the shelf.',
  'stock.noneOnShelf': 'None on the shelf',
  'stock.unitBox': '{unit}',
  'stock.unitSize': '{baseUnits} {baseUnit}',
  'stock.unitLabel': 'How many {unit} of {name}',
  'stock.part': '{quantity} {unit}',
  'stock.packOf': '{packLevel}: {baseUnits}',
  'stock.baseUnits': '{quantity} {baseUnit}',
  'stock.view.writeOff': 'Write off',
  'stock.sort.name': 'A to Z',
  'stock.sort.nameDescending': 'Z to A',
  'stock.countedOn': 'Counted {date}',
} as const satisfies Family<'stock'>
