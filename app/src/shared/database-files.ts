/** The ending of the note that a part of the records is damaged. */
export const DAMAGE_NOTE = '-damaged'
/**
 * The endings of the files that lie beside the records. They are moved together with them: records without their journal lack
 * what was written last, and a note of damage that stayed behind would be taken for one of the next records.
 */
export const BESIDE_DATABASE = ['-wal', '-shm', '-journal', DAMAGE_NOTE]
/** The folder beside the records with the backups that were made before updates. */
export const UPDATE_BACKUPS = 'update-backups'
