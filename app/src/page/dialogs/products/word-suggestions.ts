import { standardWord } from '@corvessa/domain-core/rules'

const OFFERED = 5

interface WordOption {
  word: string
  /** No product has this word yet. */
  isNew: boolean
}

/** The known words that fit what was typed, in any spelling, and then the typed word itself if it is new. */
export const wordSuggestions = (known: readonly string[], typed: string): WordOption[] => {
  const wanted = standardWord(typed)
  const found = known.filter(word => word.includes(wanted) || standardWord(word) === wanted).slice(0, OFFERED)
  const options = found.map(word => ({ word, isNew: false }))
  return wanted === '' || known.includes(wanted) ? options : [...options, { word: wanted, isNew: true }]
}
