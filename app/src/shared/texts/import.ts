import type { Family } from './family.ts'

export const openingImport = {
  'import.dialog.workbooks': 'Excel workbooks',
  'import.dialog.open': 'Import opening stock',
  'import.dialog.save': 'Save the Corvessa template',

  // What the template says
  'import.template.fileName': 'Corvessa opening stock.xlsx',
  'import.template.sheet': 'Opening stock',
  'import.template.instructionsSheet': 'Instructions',
  'import.template.title': 'Corvessa opening stock',
  'import.template.intro':
    'Fill in the “Opening stock” sheet, one row for each batch on the shelf, then import it under Stock › Import. Keep the first row as it is.',
  'import.template.columnHeading': 'Column',
  'import.template.whatHeading': 'What to write',
  'import.column.name': 'Product name',
  'import.column.barcode': 'Barcode',
  'import.column.pack': 'Pack',
  'import.column.unitsPerPack': 'Units per pack',
  'import.column.unit': 'Unit',
  'import.column.quantity': 'Quantity',
  'import.column.expiry': 'Expiry',
  'import.column.batch': 'Batch number',
  'import.column.cost': 'Cost per pack ({currency})',
  'import.column.price': 'Selling price per pack ({currency})',
  'import.help.name': 'Required. The name as on the pack, with its strength and form: “Paracetamol 500mg tablets”.',
  'import.help.barcode':
    'Optional. The number under the pack’s barcode (8, 12, 13 or 14 digits). A barcode Corvessa knows matches the product for sure.',
  'import.help.pack':
    'The pack the quantity is counted in: box, strip, bottle… Leave it empty when the product comes in one pack only.',
  'import.help.unitsPerPack':
    'Only for products Corvessa doesn’t know: how many units one pack holds (12 bars in a box). Leave it empty for 1.',
  'import.help.unit': 'Only for products Corvessa doesn’t know: the smallest unit sold (tablet, bar, bottle).',
  'import.help.quantity': 'Required. How many packs are on the shelf now, a whole number: 0 is fine.',
  'import.help.expiry':
    'Optional. The month and year on the pack is enough: 03/2027 or 2027-03 (read as the month’s last day), or a full date. Leave it empty when unknown.',
  'import.help.batch': 'Optional. The batch or lot number on the pack.',
  'import.help.cost':
    'Optional. What one pack cost you. Leave it empty when unknown: the product’s average cost then stays unknown.',
  'import.help.price':
    'What one pack sells for. Needed for a product this pharmacy doesn’t sell yet; ignored for one it already prices.',
  'import.template.rulesHeading': 'How the import works',
  'import.template.rule.matching':
    'Each row is matched to a product Corvessa knows: by its barcode first, then by its name. You confirm any match Corvessa isn’t sure of before anything is imported.',
  'import.template.rule.new':
    'A row that matches no product becomes a new product of your own, with the pack, units per pack and unit you give.',
  'import.template.rule.batches':
    'Several rows for one product (different batches) are counted together as its opening stock.',
  'import.template.rule.counted':
    'A product this pharmacy has counted already is left out: correct it with a Stock Count.',
  'import.template.rule.again':
    'Importing the same file again never counts a row twice: rows already imported are left out.',
  'import.template.rule.problems':
    'A row that can’t be read (no name, a quantity that isn’t a whole number, an expiry that isn’t a date) is shown with its row number and why, and the other rows still import.',
  'import.template.exampleHeading': 'Examples (type your rows on the “Opening stock” sheet, not here)',

  // What is refused
  'import.error.cantChoose': 'That row can’t be changed now.',
  'import.error.addAnother': 'A product of this name and pack is here already: confirm adding another.',
  'import.error.nothingToImport': 'There is nothing to import.',
  'import.error.unconfirmed': 'Confirm every match Corvessa isn’t sure of before importing.',
  'import.error.unknownRequest': 'The writer doesn’t understand this request.',
} as const satisfies Family<'import'>
