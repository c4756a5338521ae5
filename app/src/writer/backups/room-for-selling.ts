import { statfs } from 'node:fs/promises'
import { LEFT_FOR_SELLING } from '../../shared/room-for-selling.ts'
import { RecoveryRefused } from './reading.ts'

/** Throws when records that are brought back would take the room that the next sales need. */
export const keepRoomForSelling = async (folder: string, needed = 0): Promise<void> => {
  const { bavail, bsize } = await statfs(folder)
  if (bavail * bsize < needed + LEFT_FOR_SELLING) throw new RecoveryRefused('diskFull')
}
