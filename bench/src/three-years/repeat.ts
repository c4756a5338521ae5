/** A fortnight's entries again and again, each time later, and with ids and numbers of their own for what they add. */
import { openEncryptedDatabase } from '@corvessa/app/testing'
import { type Entry, type EntryRow, loggedEntryOf, SIGNED_COLUMNS } from '@corvessa/domain-core'
import { type PharmacyPc, sealEntry } from '@corvessa/testing'
import { KEY } from '../shop.ts'

const UUID = /[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}/g
/**
 * "AX-000123" of a receipt, "AX-R000012" of a return. The entry that gave the number also has it bare, in the fields before it.
 */
const NUMBER = /("\w*[sS]equence":\d+,"\w*[nN]umber":)?"([A-Z]{2}-[RP]?)(\d{6,})"/g
const DAY = /"(\d{4}-\d\d-\d\d)"/g
const TIME = /(?<=:)1[78]\d{11}\b/g

/**
 * Adds the fortnight's entries, which are all that follow `before` in their PCs' chains, until there are so many fortnights.
 * What stood before keeps its ids. Answers what the other PC records in the last fortnight: this one has yet to hear of it.
 */
export const repeat = (
  file: string,
  { before, fortnights, lasts }: { before: ReadonlyMap<string, number>; fortnights: number; lasts: number },
  [thisPc, otherPc]: readonly PharmacyPc[],
): Entry[] => {
  const keys = new Map([thisPc!, otherPc!].map(({ core, key }) => [core.device.id, key]))
  const database = openEncryptedDatabase(file, KEY)
  const rows = database.prepare<[], EntryRow>('select * from entries order by order_key, device_id, sequence').all()
  const isBefore = ({ device_id, sequence }: EntryRow) => sequence <= before.get(device_id)!
  const standing = new Set(
    rows.filter(isBefore).flatMap(({ payload, device_id }) => [device_id, ...(payload.match(UUID) ?? [])]),
  )
  const fortnight = rows.filter(row => !isBefore(row))
  const made = Map.groupBy(fortnight, row => row.device_id)
  const newest = new Map([...made].map(([device, of]) => [device, of.at(-1)!.hash]))
  /** How many receipts, returns and the like each PC has numbered. */
  const numbered = new Map<string, number>()
  for (const { payload } of fortnight) {
    for (const [, , kind, number] of payload.matchAll(NUMBER)) {
      numbered.set(kind!, Math.max(numbered.get(kind!) ?? 0, Number(number)))
    }
  }

  const again = (row: EntryRow, copy: number): EntryRow => {
    const later = copy * lasts
    const sequence = row.sequence + copy * made.get(row.device_id)!.length
    const id = `${row.device_id}-${sequence}`
    const payload = row.payload
      .replaceAll(UUID, id =>
        standing.has(id) ? id : (Number.parseInt(id.slice(0, 8), 16) + copy * 256).toString(16) + id.slice(8),
      )
      .replaceAll(NUMBER, (_, names: string | undefined, kind: string, number: string) => {
        const next = Number(number) + copy * numbered.get(kind)!
        return `${names?.replace(/\d+/, String(next)) ?? ''}"${kind}${String(next).padStart(6, '0')}"`
      })
      .replaceAll(DAY, (_, day) => `"${new Date(Date.parse(day) + later).toISOString().slice(0, 10)}"`)
      .replaceAll(TIME, time => String(Number(time) + later))
    const next = {
      ...row,
      id,
      sequence,
      previous_hash: newest.get(row.device_id)!,
      payload,
      order_key: row.order_key + later,
      corrected_time: row.corrected_time + later,
      raw_time: row.raw_time + later,
    }
    const { hash, signature } = sealEntry(loggedEntryOf(next), keys.get(row.device_id)!)
    newest.set(row.device_id, hash)
    return { ...next, hash, signature }
  }

  const insert = database.prepare(
    `insert into entries (${SIGNED_COLUMNS.join()}) values (${SIGNED_COLUMNS.map(column => `@${column}`).join()})`,
  )
  const apart: Entry[] = []
  database.transaction(() => {
    for (let copy = 1; copy < fortnights; copy++) {
      for (const row of fortnight) {
        const next = again(row, copy)
        if (copy === fortnights - 1 && row.device_id !== thisPc!.core.device.id) apart.push(loggedEntryOf(next))
        else insert.run(next)
      }
    }
    // As an earlier program left it: the next start works everything out.
    database.prepare("update core_meta set value = '' where key = 'projectionsVersion'").run()
  })()
  database.close()
  return apart
}
