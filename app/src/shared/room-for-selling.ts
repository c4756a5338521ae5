/** How many bytes of the disk backups, recoveries and downloads leave free: room for the sales of some months. */
export const LEFT_FOR_SELLING = 256 * 1024 * 1024
