/**
 * Settings that were changed on PCs apart from each other: on every PC the same change ends up standing, in whatever
 * order they heard of them, and each change that was lost unseen is flagged for the owner.
 *
 * What an adding says of a thing is no change of it: it holds until a change is held.
 */
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import { bigint, orNull, type Row, table, text } from '../database/table.ts'
import type { Transaction } from '../database/tables.ts'
import type { Entry, SeenVector } from '../log/entry.ts'
import type { Step } from '../projections/engine.ts'
import type { EntryType, SettingsOf, Subject } from '../projections/entry-type.ts'
import type { SettingKind } from '../projections/setting-kind.ts'
import { flagDerived, flagPosition, unflagDerivedMany } from './exceptions.ts'
import { madeApart, type SettingChange, type SettledChanges, settleChanges, standingLists } from './settled-changes.ts'

/** Every change of every setting. Whose setting it is stands in `subject`, as its kind, ":" and its id. */
export const settingChanges = table(
  'setting_changes',
  {
    subject: text,
    field: text,
    entry_id: text,
    position: text,
    device_id: text,
    sequence: bigint,
    at: bigint,
    value: text,
    previous: orNull(text),
    by: orNull(text),
    /** JSON list of how far each PC's entries were held when the change was made. */
    seen: orNull(text),
  },
  ['subject', 'field', 'position'],
)

/** The changes in force: none of them was made with knowledge of another. More than one means a conflict. */
export const settingFrontier = table('setting_frontier', { subject: text, field: text, position: text }, [
  'subject',
  'field',
  'position',
])

/** How far any change of the field had seen each PC's entries. Only ever raised. */
export const settingSeen = table('setting_seen', { subject: text, field: text, device_id: text, sequence: bigint }, [
  'subject',
  'field',
  'device_id',
])

export interface SettingRulesDeps {
  types: ReadonlyMap<string, EntryType<never>>
  kinds: ReadonlyMap<string, SettingKind>
  /** What someone was allowed is another from the position on: a role's permissions, or a person's roles. */
  rightsChanged: (trx: Transaction, subject: Subject, from: string) => Promise<void>
}

export const openSettingRules = ({ types, kinds, rightsChanged }: SettingRulesDeps) => {
  for (const [name, { settings }] of types) {
    if (settings && !kinds.has(settings.kind)) throw new Error(`${name} sets what no setting kind tells of.`)
  }

  const flagLost = async (
    trx: Transaction,
    { kindName, kind, id, field }: OneSetting,
    lost: SettledChanges['lost'],
  ): Promise<void> => {
    if (lost.size === 0) return
    const subject = await knownAs(trx, kind, id)
    for (const [change, winner] of lost) {
      const raiser = { correctedTime: winner.at, deviceId: winner.deviceId }
      await flagDerived(trx, lostId(change.entryId, field), raiser, winner.position, {
        kind: 'lostChange',
        staffMemberId: change.by,
        by: winner.by,
        ...subject,
        detail: `${kindName}.${field}`,
      })
    }
  }

  /** Writes only what is another than before. */
  const flagOnly = async (trx: Transaction, setting: OneSetting, lost: SettledChanges['lost']) => {
    const others = new Map((await lostFlags(trx, keyOf(setting))).map(flag => [flag.entry_id, flag.position]))
    const toFlag = new Map(lost)
    for (const [change, winner] of lost) {
      const id = lostId(change.entryId, setting.field)
      if (others.get(id) !== flagPosition(winner.position, id)) continue
      others.delete(id)
      toFlag.delete(change)
    }
    await unflagDerivedMany(trx, [...others.keys()])
    await flagLost(trx, setting, toFlag)
  }

  /** Works the setting out from all its changes. */
  const settle = async (trx: Transaction, setting: OneSetting, { anew }: { anew: boolean }): Promise<void> => {
    const { kind, id, field } = setting
    const changes = (await changesOf(trx, keyOf(setting))).map(toChange)
    if (changes.length === 0) return
    const { last, reordered, inForce, lost } = settleChanges(changes)

    await flagOnly(trx, setting, lost)
    await putInForce(trx, setting, inForce)

    const { list } = kind
    const standing = { value: last.value, position: last.position, latest: changes.at(-1)!.position }
    if (list?.field === field) {
      const lists = standingLists(changes)
      await kind.stand(trx, id, field, { ...standing, value: lists.at(-1)!.value })
      const before = new Map((await list.history(trx, id)).map(({ position, value }) => [position, value]))
      const others = lists.filter(({ position, value }) => before.get(position) !== value)
      if (others.length === 0) return
      await list.keep(trx, id, others)
      await rightsChanged(trx, { kind: setting.kindName, id }, others[0]!.position)
    } else if (reordered || anew) {
      // Otherwise the last change by position stands, which its own entry has seen to.
      await kind.stand(trx, id, field, standing)
    }
  }

  /** The usual change, after all others and seen by none of their makers: only those in force need to be looked at. */
  const follow = async (trx: Transaction, setting: OneSetting, change: SettingChange): Promise<void> => {
    const { kind, id, field } = setting
    const unseen = (await changesInForce(trx, keyOf(setting))).map(toChange).filter(other => madeApart(change, other))
    const isList = kind.list?.field === field
    if (isList && unseen.length > 0) return settle(trx, setting, { anew: false })
    // Who was lost before keeps the flag that says to whom.
    await flagLost(
      trx,
      setting,
      new Map(unseen.filter(({ value }) => value !== change.value).map(lost => [lost, change])),
    )
    await putInForce(trx, setting, [...unseen, change])
    if (!isList) return
    await kind.list?.keep(trx, id, [change])
    await rightsChanged(trx, { kind: setting.kindName, id }, change.position)
  }

  const change = async <P>(trx: Transaction, entry: Entry<P>, position: string, settings: SettingsOf<P>) => {
    const { payload } = entry
    const id = settings.id(payload)
    const kind = kinds.get(settings.kind)!
    const { by, seen, ...values } = payload as { readonly seen?: SeenVector; readonly [field: string]: unknown }
    const previous = settings.previous?.(payload) ?? {}
    for (const field of kind.fields) {
      if (values[field] === undefined) continue
      const setting = { kindName: settings.kind, kind, id, field }
      const made: SettingChange = {
        entryId: entry.id,
        position,
        deviceId: entry.deviceId,
        sequence: entry.sequence,
        at: entry.correctedTime,
        value: JSON.stringify(values[field]),
        previous: previous[field] === undefined ? null : JSON.stringify(previous[field]),
        by: typeof by === 'string' ? by : null,
        seen: seen ?? null,
      }
      await addChange(trx, toRow(setting, made))
      for (const [device, sequence] of made.seen ?? []) {
        await raiseSeen(trx, { ...keyOf(setting), device_id: device, sequence })
      }
      if (await comesLast(trx, setting, made)) await follow(trx, setting, made)
      else await settle(trx, setting, { anew: false })
    }
    await renameFlags(trx, kind, { kind: settings.kind, id })
  }

  const settings: Step = async (trx, entry, position) => {
    const type = types.get(entry.type)
    if (type?.settings) await change(trx, entry as Entry<never>, position, type.settings)
    for (const subject of type?.introduces?.(entry as Entry<never>) ?? []) {
      const kind = kinds.get(subject.kind)
      if (!kind) continue
      for (const field of kind.fields) {
        await settle(trx, { kindName: subject.kind, kind, id: subject.id, field }, { anew: true })
      }
      // What it was added with counts from the beginning, whatever came before it.
      if (kind.list) await rightsChanged(trx, subject, '')
    }
  }

  /** Changes may be heard of, and lost, before the thing itself is known by its name. */
  const newSubjects: Step = async (trx, entry) => {
    for (const subject of types.get(entry.type)?.introduces?.(entry as Entry<never>) ?? []) {
      const kind = kinds.get(subject.kind)
      if (kind) await renameFlags(trx, kind, subject)
    }
  }

  return { settings, newSubjects }
}

interface OneSetting {
  readonly kindName: string
  readonly kind: SettingKind
  readonly id: string
  readonly field: string
}

const subjectOf = ({ kind, id }: Subject): string => `${kind}:${id}`

const keyOf = ({ kindName, id, field }: OneSetting) => ({ subject: subjectOf({ kind: kindName, id }), field })

export const lostId = (entryId: string, field: string): string => `lost:${entryId}:${field}`

/** How the flag of a lost change names what the setting belongs to. */
const knownAs = async (trx: Transaction, { known }: SettingKind, id: string) => {
  if (known.by === 'name') return { subject: await known.read(trx, id) }
  return known.by === 'nothing' ? {} : { [known.by]: id }
}

const toRow = (setting: OneSetting, change: SettingChange): Row<typeof settingChanges> => ({
  ...keyOf(setting),
  entry_id: change.entryId,
  position: change.position,
  device_id: change.deviceId,
  sequence: change.sequence,
  at: change.at,
  value: change.value,
  previous: change.previous,
  by: change.by,
  seen: change.seen && JSON.stringify(change.seen),
})

const toChange = (row: Row<typeof settingChanges>): SettingChange => ({
  entryId: row.entry_id,
  position: row.position,
  deviceId: row.device_id,
  sequence: row.sequence,
  at: row.at,
  value: row.value,
  previous: row.previous,
  by: row.by,
  seen: row.seen === null ? null : JSON.parse(row.seen),
})

/** Whether the change comes after all others of the setting, and nobody who changed the setting had seen it already. */
const comesLast = async (trx: Transaction, setting: OneSetting, change: SettingChange): Promise<boolean> => {
  const { position, deviceId, sequence } = change
  const key = keyOf(setting)
  if (await laterChange.first(trx, { ...key, position })) return false
  const seen = await seenUpTo.first(trx, { ...key, device: deviceId })
  return !seen || seen.sequence < sequence
}

const putInForce = async (trx: Transaction, setting: OneSetting, inForce: readonly SettingChange[]): Promise<void> => {
  await clearFrontier(trx, keyOf(setting))
  for (const { position } of inForce) await addToFrontier(trx, { ...keyOf(setting), position })
}

interface Key {
  subject: string
  field: string
}

const changesOf = prepared((db, p: Key) =>
  db
    .selectFrom('setting_changes')
    .selectAll()
    .where('subject', '=', p.subject)
    .where('field', '=', p.field)
    .orderBy('position'),
)

const addChange = prepared((db, row: Row<typeof settingChanges>) =>
  db
    .insertInto('setting_changes')
    .values(row)
    .onConflict(conflict => conflict.doNothing()),
)

const laterChange = prepared((db, p: Key & { position: string }) =>
  db
    .selectFrom('setting_changes')
    .select('position')
    .where('subject', '=', p.subject)
    .where('field', '=', p.field)
    .where('position', '>', p.position)
    .limit(sql.lit(1)),
)

const seenUpTo = prepared((db, p: Key & { device: string }) =>
  db
    .selectFrom('setting_seen')
    .select('sequence')
    .where('subject', '=', p.subject)
    .where('field', '=', p.field)
    .where('device_id', '=', p.device),
)

const raiseSeen = prepared((db, row: Row<typeof settingSeen>) =>
  db
    .insertInto('setting_seen')
    .values(row)
    .onConflict(conflict =>
      conflict
        .columns(['subject', 'field', 'device_id'])
        .doUpdateSet(({ ref }) => ({ sequence: ref('excluded.sequence') }))
        .whereRef('setting_seen.sequence', '<', 'excluded.sequence'),
    ),
)

const changesInForce = prepared((db, p: Key) =>
  db
    .selectFrom('setting_frontier as frontier')
    .innerJoin('setting_changes as change', join =>
      join
        .onRef('change.subject', '=', 'frontier.subject')
        .onRef('change.field', '=', 'frontier.field')
        .onRef('change.position', '=', 'frontier.position'),
    )
    .selectAll('change')
    .where('frontier.subject', '=', p.subject)
    .where('frontier.field', '=', p.field)
    .orderBy('frontier.position'),
)

const lostFlags = prepared((db, p: Key) =>
  db
    .selectFrom('setting_changes as change')
    .innerJoin('exceptions as flag', join =>
      join.on('flag.entry_id', '=', sql<string>`'lost:' || change.entry_id || ':' || change.field`),
    )
    .select(['flag.entry_id', 'flag.position'])
    .where('change.subject', '=', p.subject)
    .where('change.field', '=', p.field),
)

const clearFrontier = prepared((db, p: Key) =>
  db.deleteFrom('setting_frontier').where('subject', '=', p.subject).where('field', '=', p.field),
)

const addToFrontier = prepared((db, row: Row<typeof settingFrontier>) => db.insertInto('setting_frontier').values(row))

const nameFlags = prepared((db, p: { subject: string; name: string | null }) =>
  db
    .updateTable('exceptions')
    .set({ subject: p.name })
    .where('entry_id', 'in', eb =>
      eb
        .selectFrom('setting_changes')
        .select(sql<string>`'lost:' || entry_id || ':' || field`.as('id'))
        .where('setting_changes.subject', '=', p.subject),
    ),
)

const renameFlags = async (trx: Transaction, { known }: SettingKind, subject: Subject): Promise<void> => {
  if (known.by !== 'name') return
  await nameFlags(trx, { subject: subjectOf(subject), name: await known.read(trx, subject.id) })
}
