import { standardWord } from '../../catalogue/words.ts'
import { isRecord } from '../../vocabulary/checks.ts'

/** Of lines, what a form says of each, so that it can be told whether two say the same. A pack may be spelled otherwise. */
export const saidOfLines = (lines: unknown, fields: readonly string[]): unknown =>
  Array.isArray(lines) &&
  lines.map(line => {
    const said = isRecord(line) ? line : {}
    return fields.map(field => (field === 'packLevel' ? standardWord(String(said.packLevel)) : said[field]))
  })
