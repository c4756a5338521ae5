/**
 * A PC that signed two different entries at one place of its chain, as a copied disk does: the other PCs hold one of the
 * two, so nothing that the PC records from there on can reach them all. Each PC reports such a find once.
 */
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import type { Transaction } from '../database/tables.ts'
import type { WriteEntries } from '../log/write-entries.ts'
import { entryType } from '../projections/entry-type.ts'
import { isPlainId, isWholeNumber, type Unchecked, unchecked } from '../vocabulary/checks.ts'
import { refuse } from '../vocabulary/refusal.ts'
import { flagDerived, flagPosition, unflagDerived } from './exceptions.ts'

export interface ChainSplit {
  deviceId: string
  /** The sequence of the first entry of which there are two; null when not known. */
  sequence: number | null
  /** Two different entries at one place. Entries that merely don't follow on one another are no split. */
  how: 'conflict'
}

const isChainSplit = ({ deviceId, sequence, how }: Unchecked<ChainSplit>): boolean =>
  isPlainId(deviceId) && (sequence === null || isWholeNumber(sequence, 1)) && how === 'conflict'

const flagIdOf = (deviceId: string): string => `chainSplit:${deviceId}`

const flagHeld = prepared((db, p: { id: string }) =>
  db.selectFrom('exceptions').select('position').where('entry_id', '=', p.id),
)

export const chainSplitEntries = {
  chainSplit: entryType<ChainSplit>({
    version: 1,
    needs: null,
    activity: ({ deviceId, how }) => ({ activityType: 'settings', subject: deviceId, note: how }),
    // There is one flag for each split PC, from the earliest report by position.
    apply: async (trx, entry, position) => {
      const { payload } = entry
      if (!isChainSplit(unchecked(payload))) throw new Error('Not a split chain.')
      const { deviceId, sequence, how } = payload
      const id = flagIdOf(deviceId)
      const held = await flagHeld.first(trx, { id })
      if (held && held.position <= flagPosition(position, id)) return
      await unflagDerived(trx, id)
      const raiser = { correctedTime: entry.correctedTime, deviceId }
      await flagDerived(trx, id, raiser, position, {
        kind: 'chainSplit',
        subject: deviceId,
        count: sequence,
        detail: how,
      })
    },
  }),
}

/** Whether `finder` has reported the split before. A PC's own entries are always projected, so without a flag it has not. */
const notedBy = async (trx: Transaction, finder: string, deviceId: string): Promise<boolean> => {
  const standing = await flagHeld.first(trx, { id: flagIdOf(deviceId) })
  if (!standing) return false
  if (standing.position.split('|')[1] === finder) return true
  const reports = await trx
    .selectFrom('entries')
    .select('payload')
    .where('device_id', '=', finder)
    .where('type', '=', sql.lit('chainSplit')) // as written in the condition of the index for these entries
    .execute()
  return reports.some(({ payload }) => JSON.parse(payload).deviceId === deviceId)
}

export const openChainSplits = ({ thisPc, writeEntries }: { thisPc: string; writeEntries: WriteEntries }) => ({
  /** Reports a split, and answers whether it was new. A PC reports none of its own chain, and one of each other PC. */
  noteChainSplit: (found: Omit<ChainSplit, 'sequence'> & { sequence?: number | null }): Promise<boolean> =>
    writeEntries(async (trx, add) => {
      const split = { deviceId: found.deviceId, sequence: found.sequence ?? null, how: found.how }
      if (!isChainSplit(split)) refuse('malformedEntry', "That isn't a split chain this PC can record.")
      if (split.deviceId === thisPc || (await notedBy(trx, thisPc, split.deviceId))) return false
      await add('chainSplit', split)
      return true
    }),
})
