/**
 * PCs apart may both do what is done once: approve a count, count a stock item for the first time, check a batch. The
 * first by position stands, whichever was heard of first.
 */
interface Recorded {
  readonly entry_id: string
}

/** Answers whether the entry stands. `recorded` holds all entries that did the same thing, in position order. */
export const standingAmong = (
  recorded: readonly Recorded[],
  entryId: string,
): { stands: boolean /** The entry that stood until this one came. */; replaced: string | null } => {
  const [first, second] = recorded
  const stands = first?.entry_id === entryId
  return { stands, replaced: (stands && second?.entry_id) || null }
}
