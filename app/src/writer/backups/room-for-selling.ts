import { statfs } from 'node:fs/promises'
import { RecoveryRefused } from './reading.ts'

/** In bytes: the sales of some months. */
const LEFT_FOR_SELLING = 256 * 1024 * 1024

/** Records that come back never take the room in which the next sale is recorded. */
export const keepRoomForSelling = async (folder: string, needed = 0): Promise<void> => {
  const { bavail, bsize } = await statfs(folder)
  if (bavail * bsize < needed + LEFT_FOR_SELLING) throw new RecoveryRefused('diskFull')
}
