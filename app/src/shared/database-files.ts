/** The endings of the files that belong to a SQLite database. To move the database without them would damage it. */
export const BESIDE_DATABASE = ['-wal', '-shm', '-journal']
