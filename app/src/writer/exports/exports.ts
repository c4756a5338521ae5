/**
 * Lists that are saved as files, where the user chooses. A request that has to be refused is refused before they choose a
 * place. A file is written while the counter goes on selling.
 */
import type { CountryPack } from '@corvessa/country-pack-ghana'
import type { Core } from '@corvessa/domain-core'
import type { FileSaved } from '../../shared/writer-requests.ts'
import type { Operations } from '../page-requests.ts'
import { writeWhole } from '../whole-file.ts'
import { moneyIn } from './csv.ts'
import { stockListFile } from './stock-list-file.ts'
import { taxFile } from './tax-file.ts'

export interface FileToSave {
  name: string
  /** The heading, and then the lines a part after another. */
  heading: string
  parts: AsyncIterator<{ lines: string; rows: number }>
}

export interface ExportsDeps {
  core: Pick<Core, 'query' | 'taxDocumentPages' | 'wholeStockList'>
  countryPack: CountryPack
  /** Asks the user where to save the file; null when they chose no place. */
  pickFile(name: string): Promise<string | null>
}

export const openExports = ({ core, countryPack, pickFile }: ExportsDeps) => {
  const money = moneyIn(countryPack.currency.minorUnitsPerMajorUnit)
  const levies = countryPack.tax.levies.map(({ code }) => code)
  const closing = new AbortController()
  let writing: Promise<unknown> = Promise.resolve()

  const save = async ({ name, heading, parts }: FileToSave): Promise<FileSaved> => {
    const first = await parts.next()
    const file = await pickFile(name)
    if (file === null) return { saved: false }
    let rows = 0
    // Files are written one after another, since two may have the same name.
    const written = writing.then(async () => {
      closing.signal.throwIfAborted()
      await writeWhole(file, '.part', async append => {
        await append(heading)
        for (let part = first; !part.done; part = await parts.next()) {
          await append(part.value.lines)
          rows += part.value.rows
          closing.signal.throwIfAborted()
        }
      })
    })
    writing = written.catch(() => {})
    await written
    return { saved: true, rows }
  }

  return {
    requests: {
      taxExport: async ({ request }) => save(taxFile(core, request, levies, money)),
      analyticsExport: async ({ request }) => save(await stockListFile(core, request, money)),
    } satisfies Operations,

    /** The program has little time to close: what is not written by then is given up, and its file removed. */
    close: async (): Promise<void> => {
      closing.abort()
      await writing
    },
  }
}
