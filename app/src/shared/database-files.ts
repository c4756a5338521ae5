/** The ending of the note that a part of the records is damaged. */
export const DAMAGE_NOTE = '-damaged'
/** The endings of the files that belong to the records. To move these without them would damage them, or mend others. */
export const BESIDE_DATABASE = ['-wal', '-shm', '-journal', DAMAGE_NOTE]
