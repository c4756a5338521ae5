/**
 * PCs whose clock went back while they recorded.
 */
import { bigint, integer, table, text } from '../database/table.ts'

/** How far each PC's chain has been read, so that every entry is looked at once and in its order. */
export const deviceClocks = table(
  'device_clocks',
  {
    device_id: text,
    sequence: bigint,
    max_time: bigint,
    /** 1 while its newest entry read lies well behind `max_time`. */
    behind: integer,
  },
  ['device_id'],
)
