import { standardWord } from '@corvessa/domain-core/rules'

const OFFERED = 5

interface WordOption {
  word: string
  /** Nobody has used it yet. */
  isNew: boolean
}

/** The words that are known for what was typed, however it is spelt, and the word itself where it is none of them. */
export const wordSuggestions = (known: readonly string[], typed: string): WordOption[] => {
  const wanted = standardWord(typed)
  const found = known.filter(word => word.includes(wanted) || standardWord(word) === wanted).slice(0, OFFERED)
  const options = found.map(word => ({ word, isNew: false }))
  return wanted === '' || known.includes(wanted) ? options : [...options, { word: wanted, isNew: true }]
}
