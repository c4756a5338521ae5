/** The endings of files that belong to a database. Whoever moves it must move them too, or it is damaged. */
export const BESIDE_DATABASE = ['-wal', '-shm', '-journal']
