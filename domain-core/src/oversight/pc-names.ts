/**
 * What the pharmacy calls its PCs. A PC records once the name it was registered under; an owner may choose another at any time.
 * A PC that replaces another goes by that one's name until an owner chooses a name for it.
 */
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import { orNull, table, text } from '../database/table.ts'
import type { Db } from '../database/tables.ts'
import type { WriteEntries } from '../log/write-entries.ts'
import type { WriteAs } from '../people/actor.ts'
import { entryType } from '../projections/entry-type.ts'
import { isPlainId, type Unchecked, unchecked } from '../vocabulary/checks.ts'
import { refuse } from '../vocabulary/refusal.ts'
import { PC_NAME_MAX, pcNameOf } from './pc-name-rules.ts'
import { REPLACEMENTS_FOLLOWED } from './retirements.ts'

/** The latest name that an owner chose stands; the name that the PC gave itself is kept from its first naming. */
export const pcNames = table(
  'pc_names',
  {
    device_id: text,
    chosen_name: orNull(text),
    chosen_at: orNull(text),
    given_name: orNull(text),
    given_at: orNull(text),
  },
  ['device_id'],
)

export interface PcNamed {
  pharmacyId: string
  deviceId: string
  name: string
  /** The owner who chose it; null for the name that the PC gives itself. */
  by: string | null
}

export interface PcNamesDeps {
  db: Db
  pharmacyId: string
  thisPc: string
  writeEntries: WriteEntries
  writeAs: WriteAs
}

export const openPcNames = ({ db, pharmacyId, thisPc, writeEntries, writeAs }: PcNamesDeps) => ({
  commands: {
    namePc: async (naming: { deviceId: string; name: string }) => {
      const name = checkPcName(naming.name)
      const { deviceId } = naming
      if (!isPlainId(deviceId)) refuse('unknownPc', 'No such PC here.')
      await writeAs('owner', async (trx, add, actor) => {
        const held = await namesOf.first(trx, { device: deviceId })
        if (held?.chosen_name === name) return
        await add('pcNamed', { pharmacyId, deviceId, name, by: actor.staff.staffMemberId })
      })
      return {}
    },
  },

  /** Records the name that this PC was registered under, unless it has a name already. Answers whether it did. */
  recordGivenName: async (asked: string): Promise<boolean> => {
    const name = pcNameOf(asked)
    if (name === null) return false
    return writeEntries(async (trx, add) => {
      if (await namesOf.first(trx, { device: thisPc })) return false
      await add('pcNamed', { pharmacyId, deviceId: thisPc, name, by: null })
      return true
    })
  },

  pcNames: (deviceIds: readonly string[]) => readPcNames(db, deviceIds),
})

const checkPcName = (value: unknown): string =>
  pcNameOf(value) ?? refuse('invalidPcName', `A PC's name is 1 to ${PC_NAME_MAX} characters, on one line.`)

const isPcNamed = ({ pharmacyId, deviceId, name, by }: Unchecked<PcNamed>): boolean =>
  typeof pharmacyId === 'string' &&
  isPlainId(deviceId) &&
  typeof name === 'string' &&
  pcNameOf(name) === name &&
  (by === null || isPlainId(by))

type Naming = { device: string; name: string; position: string }

const choose = prepared((db, { device, name, position }: Naming) =>
  db
    .insertInto('pc_names')
    .values({ device_id: device, chosen_name: name, chosen_at: position, given_name: null, given_at: null })
    .onConflict(conflict => conflict.column('device_id').doUpdateSet({ chosen_name: name, chosen_at: position })),
)

const give = prepared((db, { device, name, position }: Naming) =>
  db
    .insertInto('pc_names')
    .values({ device_id: device, chosen_name: null, chosen_at: null, given_name: name, given_at: position })
    .onConflict(conflict =>
      conflict
        .column('device_id')
        .doUpdateSet({ given_name: name, given_at: position })
        .where(({ eb, or }) => or([eb('pc_names.given_at', 'is', null), eb('pc_names.given_at', '>', position)])),
    ),
)

export const pcNameEntries = {
  pcNamed: entryType<PcNamed>({
    version: 1,
    needs: 'owner',
    changes: {
      subject: ({ deviceId, by }) => (by === null ? null : { kind: 'pcName', id: deviceId }),
      stand: async (trx, { payload: { deviceId, name } }, position) => {
        await choose(trx, { device: deviceId, name, position })
      },
    },
    activity: ({ by, name, deviceId }) => ({
      activityType: 'settings',
      staffMemberId: by,
      subject: name,
      note: deviceId,
    }),
    apply: async (trx, { payload, ...entry }, position) => {
      if (!isPcNamed(unchecked(payload)) || payload.pharmacyId !== entry.pharmacyId) throw new Error("Not a PC's name.")
      if (payload.by !== null) return
      if (payload.deviceId !== entry.deviceId) throw new Error('A name given names only the PC that records it.')
      await give(trx, { device: payload.deviceId, name: payload.name, position })
    },
  }),
}

const namesOf = prepared((db, p: { device: string }) =>
  db.selectFrom('pc_names').select(['chosen_name', 'given_name']).where('device_id', '=', p.device),
)

const lastReplacedBy = prepared((db, p: { device: string }) =>
  db
    .selectFrom('retired_devices')
    .select('device_id')
    .where('replaced_by', '=', p.device)
    .orderBy('retired_at', 'desc')
    .orderBy('device_id')
    .limit(sql.lit(1)),
)

/** The names that PCs go by. A PC without one is left out. */
export const readPcNames = async (db: Db, deviceIds: readonly string[]): Promise<Map<string, string>> => {
  const found = new Map<string, string | null>()

  const nameOf = async (device: string, steps: number): Promise<string | null> => {
    const known = found.get(device)
    if (known !== undefined) return known
    const names = await namesOf.first(db, { device })
    const replaced =
      names?.chosen_name || steps === REPLACEMENTS_FOLLOWED ? undefined : await lastReplacedBy.first(db, { device })
    const name =
      names?.chosen_name ?? (replaced && (await nameOf(replaced.device_id, steps + 1))) ?? names?.given_name ?? null
    found.set(device, name)
    return name
  }

  const named = new Map<string, string>()
  for (const device of new Set(deviceIds.filter(isPlainId))) {
    const name = await nameOf(device, 0)
    if (name !== null) named.set(device, name)
  }
  return named
}
