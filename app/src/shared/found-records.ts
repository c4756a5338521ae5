/**
 * Stands beside records that were here before this computer became the PC that it is, until they have opened once. Where
 * that PC's key doesn't open them they are another's, and no damage of its own.
 */
export const FOUND_RECORDS = 'records-found'
