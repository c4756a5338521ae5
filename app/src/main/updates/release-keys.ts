/**
 * The public keys that may sign a release: the release machine's, and one that is held offline in reserve. The installer's
 * build puts them here. Without them no update is taken.
 */
export const RELEASE_KEYS: readonly string[] = []
