/**
 * How sure it is that two names mean one product: "Paracetmol 500 mg tabs" and "Paracetamol 500mg tablet". Of most weight
 * is that the words of the product's name are found again; another strength or form makes it unlikely.
 */
import { isNumber } from '../../catalogue/words.ts'

/** Each list holds its words once, in the order first met. */
export interface NameTerms {
  readonly words: readonly string[]
  readonly strengths: readonly string[]
  readonly forms: readonly string[]
}

const spellings = (written: Readonly<Record<string, string>>): ReadonlyMap<string, string> =>
  new Map(Object.entries(written).flatMap(([standard, words]) => words.split(' ').map(word => [word, standard])))

/** As they are written after a number. */
const UNIT_WORDS = spellings({
  mg: 'mg mgs milligram milligrams',
  g: 'g gm gms gram grams',
  mcg: 'mcg µg μg ug microgram micrograms',
  ml: 'ml mls millilitre millilitres milliliter milliliters',
  l: 'l litre',
  iu: 'iu',
  '%': '%',
})

const FORM_WORDS = spellings({
  tablet: 'tab tabs tablet tablets',
  capsule: 'cap caps capsule capsules',
  syrup: 'syr syrup syrups',
  suspension: 'susp suspension',
  injection: 'inj injection injections',
  cream: 'cream creams',
  ointment: 'oint ointment',
  drops: 'drop drops',
  gel: 'gel',
  lotion: 'lotion',
  sachet: 'sachet sachets',
  suppository: 'suppository suppositories',
  inhaler: 'inhaler',
  spray: 'spray',
})

const NOISE: ReadonlySet<string> = new Set(['of', 'and', 'the', 'x', 'per', 'with', 'for', 'in'])

const STRENGTH = /^\d+(?:\.\d+)?(?:mg|g|mcg|ml|l|iu|%)$/

const UNITS = [...UNIT_WORDS.keys()].sort((a, b) => b.length - a.length).join('|')
const MEASURE = new RegExp(String.raw`(\d+(?:\.\d+)?)\s*(${UNITS})(?!\p{L})`, 'gu')

/**
 * Letters of any language belong to a word. If one were left out, it would cut its word in two, and no search finds the halves.
 */
const BETWEEN_PIECES = /[^\p{L}\p{M}\d.%]+/u

export const nameWords = (text: string): NameTerms => {
  const words = new Set<string>()
  const strengths = new Set<string>()
  const forms = new Set<string>()
  const joined = text
    .toLowerCase()
    .replace(/(?<=\d),(?=\d{3})/g, '')
    .replace(MEASURE, (_, number: string, unit: string) => `${number}${UNIT_WORDS.get(unit)}`)
  for (const dotted of joined.split(BETWEEN_PIECES)) {
    const piece = dotted.replace(/^\.+|\.+$/g, '')
    if (piece === '' || NOISE.has(piece)) continue
    const form = FORM_WORDS.get(piece)
    if (form !== undefined) forms.add(form)
    else if (STRENGTH.test(piece)) strengths.add(piece)
    else words.add(piece)
  }
  return { words: [...words], strengths: [...strengths], forms: [...forms] }
}

/**
 * How many characters have to be added, left out, changed or swapped with their neighbour to make one text of the other. Stops
 * counting above `most`.
 */
const editDistance = (a: string, b: string, most: number): number => {
  const tooMany = most + 1
  if (Math.abs(a.length - b.length) > most) return tooMany
  const noRow = Array<number>(b.length + 1).fill(tooMany)
  let beforeLast = noRow
  let last = noRow.map((_, at) => Math.min(at, tooMany))
  for (let i = 1; i <= a.length; i++) {
    const row = noRow.slice()
    row[0] = Math.min(i, tooMany)
    let least = row[0]
    // Characters that lie further apart than `most` take more edits than that.
    for (let j = Math.max(1, i - most); j <= Math.min(b.length, i + most); j++) {
      const isSame = a[i - 1] === b[j - 1]
      let edits = Math.min(last[j]! + 1, row[j - 1]! + 1, last[j - 1]! + (isSame ? 0 : 1))
      const isSwapped = i > 1 && j > 1 && a[i - 1] === b[j - 2] && a[i - 2] === b[j - 1]
      if (isSwapped) edits = Math.min(edits, beforeLast[j - 2]! + 1)
      row[j] = edits
      least = Math.min(least, edits)
    }
    if (least > most) return tooMany
    beforeLast = last
    last = row
  }
  return last[b.length]!
}

const ALIKE = 0.75
const HAS_DIGIT = /\d/

const wordLikeness = (a: string, b: string): number => {
  if (a === b) return 1
  if (a[0] !== b[0] || HAS_DIGIT.test(a) || HAS_DIGIT.test(b)) return 0
  const [shorter, longer] = a.length <= b.length ? [a, b] : [b, a]
  if (shorter.length >= 4 && longer.startsWith(shorter)) return ALIKE
  const allowed = longer.length >= 9 ? 2 : 1
  return shorter.length >= 5 && editDistance(shorter, longer, allowed) <= allowed ? ALIKE : 0
}

const bestLikeness = (word: string, others: readonly string[]): number => {
  let best = 0
  for (const other of others) best = Math.max(best, wordLikeness(word, other))
  return best
}

const covered = (words: readonly string[], by: readonly string[]): number =>
  words.length === 0 ? 1 : words.reduce((sum, word) => sum + bestLikeness(word, by), 0) / words.length

/** How much of each is found in the other, from 0 to 1. */
const coverage = (a: readonly string[], b: readonly string[]): { ofA: number; ofB: number } => ({
  ofA: covered(a, b),
  ofB: covered(b, a),
})

const strengthFactor = (row: readonly string[], product: readonly string[]): number => {
  if (row.length === 0) return product.length === 0 ? 1 : 0.7
  if (product.length === 0) return 0.5
  const shared = row.filter(strength => product.includes(strength)).length
  if (shared === row.length && row.length === product.length) return 1
  return shared > 0 ? 0.5 : 0
}

const formFactor = (row: readonly string[], product: readonly string[]): number =>
  row.length > 0 && product.length > 0 && !row.some(form => product.includes(form)) ? 0.6 : 1

/** How likely a row's name means a product, from 0 to 100. */
export const nameConfidence = (row: NameTerms, product: NameTerms): number => {
  if (row.words.length === 0 || product.words.length === 0) return 0
  const { ofA, ofB } = coverage(product.words, row.words)
  const words = 0.7 * ofA + 0.3 * ofB
  const strength = 0.6 + 0.4 * strengthFactor(row.strengths, product.strengths)
  return Math.round(100 * words * strength * formFactor(row.forms, product.forms))
}

/** How many numbers of a row's name are strengths of the product, where the row leaves their unit out: "Amoxicillin 500". */
export const numbersShared = (row: NameTerms, product: NameTerms): number =>
  row.words.filter(word => isNumber(word) && product.strengths.some(strength => parseFloat(strength) === Number(word)))
    .length
