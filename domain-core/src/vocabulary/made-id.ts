export interface Hasher {
  hash(text: string): string
}

/** An id that PCs apart make alike of the same text, written as a UUID, as all ids are. */
export const idMadeOf = (hasher: Hasher, text: string): string =>
  hasher.hash(text).replace(/^(.{8})(.{4}).(.{3}).(.{3})(.{12}).*$/, '$1-$2-8$3-8$4-$5')

/** Whether it was made so: other ids are of chance or of the time. */
export const isMadeId = (id: string): boolean => id[14] === '8'
