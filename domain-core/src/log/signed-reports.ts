import { bigint, table, text } from '../database/table.ts'

/** The latest signed word of each PC on how far its chain had got. */
export const signedReports = table(
  'signed_reports',
  { device_id: text, sequence: bigint, at: bigint, signature: text },
  ['device_id'],
)
