export interface Hasher {
  hash(text: string): string
}

/** Makes an id from a text, so that PCs that are apart make the same id from the same text. It is a UUID, as all ids are. */
export const idMadeOf = (hasher: Hasher, text: string): string =>
  hasher.hash(text).replace(/^(.{8})(.{4}).(.{3}).(.{3})(.{12}).*$/, '$1-$2-8$3-8$4-$5')

/** Answers whether `idMadeOf` made the id. Other ids are made of random numbers or the time. */
export const isMadeId = (id: string): boolean => id[14] === '8'
