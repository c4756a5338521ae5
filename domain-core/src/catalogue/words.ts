/**
 * How the system tells that two spellings mean the same: "boxes" and "box", "tabs" and "tablet", "0.5g" and "500 mg".
 * Pack levels are compared by their standard words everywhere, and products are found by the words cut here.
 */

/** Words for forms and packs under their standard word. */
const SPELLINGS: Readonly<Record<string, readonly string[]>> = {
  tablet: ['tab', 'tabs', 'tablets'],
  capsule: ['cap', 'caps', 'capsules'],
  syrup: ['syr', 'syrups'],
  suspension: ['susp', 'suspensions'],
  injection: ['inj', 'injections'],
  ampoule: ['amp', 'amps', 'ampoules'],
  suppository: ['supp', 'supps', 'suppositories'],
  ointment: ['oint', 'ointments'],
  cream: ['crm', 'creams'],
  solution: ['sol', 'soln', 'solutions'],
  drops: ['drop'],
  sachet: ['sachets'],
  vial: ['vials'],
  strip: ['strips'],
  bottle: ['bottles'],
  tube: ['tubes'],
}

const WORDS: ReadonlyMap<string, string> = new Map(
  Object.entries(SPELLINGS).flatMap(([standard, others]) => [standard, ...others].map(word => [word, standard])),
)

export const isStandardWord = (word: string): boolean => Object.hasOwn(SPELLINGS, word)

const COUNTED_PACKS =
  'box pack packet carton jar tin can bag pouch blister stick patch inhaler pen spray gel lotion powder granule lozenge pessary piece unit set kit roll cup dropper device syringe cartridge bar pair'

/** The word for so many of a unit, as in "3 boxes". */
export const countedUnit = (unit: string, count: number): string => {
  const word = unit.trim()
  const lower = word.toLowerCase()
  if (count === 1) return lower === 'drops' ? 'drop' : word
  const [, pack, ofWhat] = /^(.*?\S)(\s+of\s.*)$/i.exec(word) ?? []
  if (pack && ofWhat) return countedUnit(pack, count) + ofWhat
  const isPlural = /\p{L}(?<!s)s$/u.test(lower)
  if (word.length <= 2 || isPlural) return word
  if (/([sxz]|[cs]h)$/.test(lower)) return `${word}es`
  if (/\p{L}(?<![aeiou])y$/u.test(lower)) return `${word.slice(0, -1)}ies`
  return `${word}s`
}

const SINGULARS: ReadonlyMap<string, string> = new Map([
  ...COUNTED_PACKS.split(' ').map(word => [countedUnit(word, 2), word] as const),
  ['ampules', 'ampoule'],
])

const REMEMBERED = 5000

/** Remembers the answers, since the same few texts are compared again at every key that is pressed. */
const remembering = (work: (text: string) => string): ((text: string) => string) => {
  const known = new Map<string, string>()
  return text => {
    const held = known.get(text)
    if (held !== undefined) return held
    const made = work(text)
    if (known.size >= REMEMBERED) known.clear()
    known.set(text, made)
    return made
  }
}

/** A pack, form or unit in its standard spelling, such as "box" for "boxes". Only the last word is changed. */
export const standardWord = remembering(text => {
  // Half characters are replaced, since the database doesn't give them back either.
  const words = text.toWellFormed().trim().toLowerCase().split(/\s+/)
  const last = words.pop() ?? ''
  return [...words, WORDS.get(last) ?? SINGULARS.get(last) ?? last].join(' ')
})

/** The names in standard spelling, unless two would then be one. */
export const standardLevelNames = (names: readonly string[]): string[] => {
  const standard = names.map(name => standardWord(name) || name)
  return new Set(standard).size === names.length ? standard : [...names]
}

export const comparableText = (text: string): string => text.normalize('NFKC').trim().replace(/\s+/g, ' ').toLowerCase()

const MILLIGRAMS = { unit: 'mg', factor: 1000 }

const UNITS: ReadonlyMap<string, { unit: string; factor: number }> = new Map([
  ...['mcg', 'ug', 'μg'].map(name => [name, { unit: 'mcg', factor: 1 }] as const),
  ...['g', 'gm', 'gram', 'grams'].map(name => [name, MILLIGRAMS] as const),
  ['mg', { unit: 'mg', factor: 1 }],
  ['kg', { unit: 'mg', factor: 1_000_000 }],
  ['ml', { unit: 'ml', factor: 1 }],
  ['l', { unit: 'ml', factor: 1000 }],
  ['iu', { unit: 'iu', factor: 1 }],
])

export const isStandardUnit = (word: string): boolean => UNITS.get(word)?.unit === word

const NUMBER = /^\d+(\.\d+)?$/

export const isNumber = (word: string): boolean => NUMBER.test(word)

const plainNumber = (value: number): string => String(Number(value.toFixed(6)))

/** A name or strength as it is compared: "Syr. 2.50ml" and "syrup 2.5 ml" are one, and so are "0.5g" and "500mg". */
export const normalisedText = (text: string): string => {
  const pieces = comparableText(text)
    .replace(/(?<=\d),(?=\d{3}(?!\d))/g, '')
    .replaceAll('%', ' % ')
    .replace(/(?<=\d)(?=\p{L})|(?<=\p{L})(?=\d)/gu, ' ')
    .replace(/[^\p{L}\p{N}.%/]+/gu, ' ')
    .replace(/(?<!\d)\.|\.(?!\d)/g, ' ')
    .replaceAll('/', ' / ')
    .split(' ')
    .filter(piece => piece !== '')
  const words: string[] = []
  for (let at = 0; at < pieces.length; at++) {
    const piece = pieces[at]!
    if (!isNumber(piece)) {
      words.push(WORDS.get(piece) ?? piece)
      continue
    }
    const measured = UNITS.get(pieces[at + 1] ?? '')
    words.push(plainNumber(Number(piece) * (measured?.factor ?? 1)))
    if (!measured) continue
    words.push(measured.unit)
    at++
  }
  return words.join(' ')
}

export const normalised = remembering(normalisedText)

/** The blank before a unit, since "500 mg" is written as often as "500mg". While it is typed, the unit is "m" for a moment. */
const UNIT_APART = /(?<=\d)\s+(?=(?:m(?:c?g?|l)|g|l|iu?|%)(?![\p{L}\p{N}]))/gu

/** The words to find a product by, in what someone typed or in a product's own name. */
export const searchWords = (text: unknown): string[] =>
  typeof text === 'string'
    ? text
        .toLowerCase()
        .replace(UNIT_APART, '')
        .split(/[\s+/(),-]+/)
        .filter(word => word !== '')
    : []

/** The words by which a product is found: those of its name and its strength. */
export const productWordsOf = ({ name, strength }: { name: string; strength: string | null }): string[] => [
  ...new Set(searchWords(`${name} ${strength ?? ''}`)),
]

/** Puts names before strengths, in whichever order they were typed. */
export const namesFirst = (typed: readonly string[]): string[] => [
  ...typed.filter(word => !/^\d/.test(word)),
  ...typed.filter(word => /^\d/.test(word)),
]

/** Answers whether the product has, for each of the words, one that begins with it. */
export const hasWords = (product: { name: string; strength: string | null }, words: readonly string[]): boolean => {
  if (words.length === 0) return true
  const own = productWordsOf(product)
  return words.every(word => own.some(one => one.startsWith(word)))
}

/**
 * How many of the typed words begin the product's own, one after another: "vit c" is Vitamin C before it is Calcium + Vitamin
 * C. A number has to be the whole one, so that "warfarin 1" doesn't put that of 10mg first.
 */
export const wordsLed = (own: readonly string[], typed: readonly string[]): number => {
  let led = 0
  while (led < typed.length && isMeant(own[led] ?? '', typed[led]!)) led++
  return led
}

/** How much a product's name is like what was typed, to sort products that all have the typed words. The most comes first. */
export const calledAs = (product: { name: string; strength: string | null }, typed: readonly string[]): number => {
  const own = productWordsOf(product)
  const numbers = typed.filter(word => /^\d/.test(word))
  const hasNumbers = numbers.every(number => own.some(one => isMeant(one, number)))
  return wordsLed(own, typed) + (hasNumbers ? 0.5 : 0)
}

const isMeant = (own: string, typed: string): boolean =>
  own.startsWith(typed) && !(isDigit(typed.at(-1)) && /^[\d.]/.test(own.slice(typed.length)))

const isDigit = (character = ''): boolean => character >= '0' && character <= '9'

/** Standard words by how often they are used, the most used first. */
export const rankedWords = (uses: Iterable<readonly [word: string, count: number]>, limit = 300): string[] => {
  const counts = new Map<string, number>()
  for (const [word, count] of uses) {
    const standard = standardWord(word)
    if (standard !== '') counts.set(standard, (counts.get(standard) ?? 0) + count)
  }
  return [...counts]
    .sort(([a, timesA], [b, timesB]) => timesB - timesA || (a < b ? -1 : 1))
    .slice(0, limit)
    .map(([word]) => word)
}
