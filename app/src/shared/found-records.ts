/**
 * The file that marks records which were here before this computer became the PC that it is. It goes once they have opened.
 * If this PC's key doesn't open them, they belong to another pharmacy, and aren't damaged.
 */
export const FOUND_RECORDS = 'records-found'
