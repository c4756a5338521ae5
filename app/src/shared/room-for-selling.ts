/** What no backup, recovery or download takes of the disk, in bytes: the sales of some months. */
export const LEFT_FOR_SELLING = 256 * 1024 * 1024
