import type { Family } from './family.ts'

export const search = {
  'search.label': 'Find a product',
  'search.placeholder': 'Type or scan to find a product',
  'search.scanHint': 'Enter looks up barcode {gtin}',
  'search.hint': '↑ ↓ pick, Enter adds, Esc clears',
  'search.hintQuantity': 'Enter adds {quantity} of the top match, ↑ ↓ pick, Esc clears',
  'search.noMatches': 'Nothing found for “{text}”',
  'search.addMissing': 'Nothing found for “{text}”. Add it as a Local Product under Stock › Products.',
  'search.missingNotAllowed': 'Nothing found for “{text}”. Someone who can edit stock can add it as a Local Product.',
  'search.notPicked': '“{text}” is typed, but nothing is picked. Pick it, or clear the box.',
  'search.notAdded': 'Not added to the basket: {names}.',
  'search.oneMore': 'one more {name}',
  'search.notStocked': 'Not stocked here',
  'search.setPrice': 'Set price',
  'search.addPack': 'Add one {packLevel} of {name}',
  'search.startSelling': 'Start selling {name} by the {packLevel}',
  'search.packNotSold': "{name} isn't sold by the {packLevel} here yet.",
} as const satisfies Family<'search'>
