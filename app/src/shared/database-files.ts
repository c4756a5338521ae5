/**
 * How the names end of what may stand beside a database and is a part of it: it is damaged without them. Whoever moves it
 * takes them along.
 */
export const BESIDE_DATABASE = ['-wal', '-shm', '-journal']
