import { standardWord } from '../../catalogue/words.ts'
import { isRecord } from '../../vocabulary/checks.ts'

/** The fields of a form's lines, for telling whether two forms say the same. The spelling of a pack doesn't matter. */
export const saidOfLines = (lines: unknown, fields: readonly string[]): unknown =>
  Array.isArray(lines) &&
  lines.map(line => {
    const said = isRecord(line) ? line : {}
    return fields.map(field => (field === 'packLevel' ? standardWord(String(said.packLevel)) : said[field]))
  })
