/**
 * Settings that were changed on PCs apart from each other: on every PC the same change ends up standing, in whatever order they
 * heard of them, and each change that was lost unseen is flagged for the owner.
 *
 * A PC's changes come in the order of its chain, and a new one never moves those that were made before its PC's last one. So
 * the state after each PC's last change is kept. The PC's next change is settled from there, together with the few that others
 * made since, however many came before.
 *
 * The values that a thing was added with are no changes: they hold until there is a change.
 */
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import { bigint, index, integer, orNull, type Row, table, text } from '../database/table.ts'
import type { Transaction } from '../database/tables.ts'
import { type Entry, isSeenVector } from '../log/entry.ts'
import { END } from '../log/position.ts'
import type { Step } from '../projections/engine.ts'
import type { EntryType, SettingsOf, Subject } from '../projections/entry-type.ts'
import type { SettingKind } from '../projections/setting-kind.ts'
import { exceptionSearch, flagDerived, unflagDerived } from './exceptions.ts'
import { byPosition } from './made-order.ts'
import {
  BEFORE_ALL,
  type Moment,
  type SettingChange,
  type SettledChange,
  type SettledChanges,
  settleChanges,
  standingFrom,
} from './settled-changes.ts'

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
    /** 1 while it is flagged as lost. */
    lost: integer,
    /** JSON list of how far each PC's entries were held when the change was made. */
    seen: orNull(text),
  },
  ['subject', 'field', 'device_id', 'sequence'],
  { indexes: [index('setting_changes_lost', ['subject'], 'lost = 1')] },
)

/** For each PC its last change of a setting, with the state after it. */
export const settingFrontier = table(
  'setting_frontier',
  {
    subject: text,
    field: text,
    device_id: text,
    sequence: bigint,
    position: text,
    value: text,
    /** How many changes had been made by then. The highest number is in the row of the change that was made last. */
    made: bigint,
    /** JSON of the `Moment` after the change, from which the PC's next one is settled. */
    moment: text,
  },
  ['subject', 'field', 'device_id'],
)

export interface SettingRulesDeps {
  types: ReadonlyMap<string, EntryType<never>>
  kinds: ReadonlyMap<string, SettingKind>
  /** Called when the earlier values of a setting with a history have changed from a position on. */
  historyChanged: (trx: Transaction, subject: Subject, from: string) => Promise<void>
}

export const openSettingRules = ({ types, kinds, historyChanged }: SettingRulesDeps) => {
  for (const [name, { settings }] of types) {
    if (settings && !kinds.has(settings.kind)) throw new Error(`${name} sets what no setting kind tells of.`)
  }

  /** Flags each change that is lost now, and takes back flags that no longer hold. */
  const flagLost = async (
    trx: Transaction,
    setting: OneSetting,
    before: SettledChanges['lost'],
    now: SettledChanges['lost'],
  ): Promise<void> => {
    const { kindName, kind, id, field } = setting
    for (const [change, winner] of before) {
      if (now.get(change) === winner) continue
      await unflagDerived(trx, lostId(change.entryId, field))
      await markLost(trx, { ...placeOf(setting, change), lost: 0 })
    }
    for (const [change, winner] of now) {
      if (before.get(change) === winner) continue
      const raiser = { correctedTime: winner.at, deviceId: winner.deviceId }
      await flagDerived(trx, lostId(change.entryId, field), raiser, winner.position, {
        kind: 'lostChange',
        staffMemberId: change.by,
        by: winner.by,
        ...(await knownAs(trx, kind, id)),
        detail: `${kindName}.${field}`,
      })
      await markLost(trx, { ...placeOf(setting, change), lost: 1 })
    }
  }

  /** Writes the setting's value from the change's position on, and wherever else the change alters its history. */
  const keepHistory = async (
    trx: Transaction,
    { kindName, kind: { history }, id, field }: OneSetting,
    change: SettingChange,
    before: SettledChanges,
    now: SettledChanges,
  ): Promise<void> => {
    if (history?.field !== field) return
    const heldBefore = new Map(standingFrom(before.made).map(({ position, value }) => [position, value]))
    const held = standingFrom(now.made)
    let was: string | undefined
    let changedFrom: string | undefined
    for (const [place, { position, value }] of held.entries()) {
      was = heldBefore.get(position) ?? was
      if (value === was && position !== change.position) continue
      await history.keep(trx, id, { value, from: position, upTo: held[place + 1]?.position ?? END })
      if (value !== was) changedFrom ??= position
    }
    if (changedFrom !== undefined) await historyChanged(trx, { kind: kindName, id }, changedFrom)
  }

  const settle = async (trx: Transaction, setting: OneSetting, change: SettingChange): Promise<void> => {
    const key = keyOf(setting)
    const frontier = await frontierOf(trx, key)
    const own = frontier.find(({ device_id }) => device_id === change.deviceId)
    const start: Moment = own ? JSON.parse(own.moment) : BEFORE_ALL
    const { open, since } = await changesAfter(trx, key, start, frontier)
    const before = settleChanges(start, open, since)
    const now = settleChanges(start, open, [...since, change].sort(byPosition))

    await addChange(trx, toRow(setting, change))
    await flagLost(trx, setting, before.lost, now.lost)
    const moved = now.made.slice(now.made.findIndex(({ change }, place) => change !== before.made[place]?.change))
    await moveFrontier(trx, key, moved)
    await keepHistory(trx, setting, change, before, now)
    const last = now.made.at(-1)!
    const isLatest = frontier.every(({ position }) => position < change.position)
    // If the change is the latest, and its value counts as it is, the entry's own `apply` has written it.
    if (last.change !== change || last.value !== change.value || !isLatest) await standAgain(trx, setting)
  }

  const change = async <P>(trx: Transaction, entry: Entry<P>, position: string, settings: SettingsOf<P>) => {
    const { payload } = entry
    const id = settings.id(payload)
    const kind = kinds.get(settings.kind)!
    const { by, seen, ...values } = payload as { readonly [field: string]: unknown }
    const previous = settings.previous?.(payload) ?? {}
    for (const field of settings.fields ?? kind.fields) {
      if (values[field] === undefined) continue
      const made: SettingChange = {
        entryId: entry.id,
        position,
        deviceId: entry.deviceId,
        sequence: entry.sequence,
        at: entry.correctedTime,
        value: JSON.stringify(values[field]),
        previous: previous[field] === undefined ? null : JSON.stringify(previous[field]),
        by: typeof by === 'string' ? by : null,
        // Only a broken PC records anything else, which then counts as nothing.
        seen: isSeenVector(seen) ? seen : null,
      }
      await settle(trx, { kindName: settings.kind, kind, id, field }, made)
    }
    await renameFlags(trx, kind, { kind: settings.kind, id })
  }

  const settings: Step = async (trx, entry, position) => {
    const type = types.get(entry.type)
    if (type?.settings) await change(trx, entry as Entry<never>, position, type.settings)
    for (const subject of type?.introduces?.(entry as Entry<never>) ?? []) {
      const kind = kinds.get(subject.kind)
      if (!kind) continue
      for (const field of kind.fields) await standAgain(trx, { kindName: subject.kind, kind, id: subject.id, field })
    }
  }

  /** Names the thing in the flags of its lost changes, which may have come to this PC before the thing itself. */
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

const placeOf = (setting: OneSetting, { deviceId, sequence }: SettingChange) => ({
  ...keyOf(setting),
  device: deviceId,
  sequence,
})

export const lostId = (entryId: string, field: string): string => `lost:${entryId}:${field}`

/** How the flag of a lost change names what the setting belongs to. */
const knownAs = async (trx: Transaction, { known }: SettingKind, id: string) => {
  if (known.by === 'name') return { subject: await known.read(trx, id) }
  return known.by === 'nothing' ? {} : { [known.by]: id }
}

/** Writes the value of the change that was made last to where the setting is read. */
const standAgain = async (trx: Transaction, setting: OneSetting): Promise<void> => {
  const frontier = await frontierOf(trx, keyOf(setting))
  const last = frontier.toSorted((a, b) => a.made - b.made).at(-1)
  if (!last) return
  const { value, position } = last
  const latest = frontier
    .map(({ position }) => position)
    .sort()
    .at(-1)!
  await setting.kind.stand(trx, setting.id, setting.field, { value, position, latest })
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
  lost: 0,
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

interface Key {
  subject: string
  field: string
}

/** The changes made after the moment, by position, and those before it that could still be lost then. */
const changesAfter = async (trx: Transaction, key: Key, moment: Moment, frontier: readonly Frontier[]) => {
  const open: SettingChange[] = []
  const since: SettingChange[] = []
  for (const { device_id: device, sequence } of frontier) {
    const upTo = moment.last.find(([pc]) => pc === device)?.[1] ?? 0
    const isOpen = moment.open.includes(device)
    if (sequence === upTo && !isOpen) continue
    for (const row of await changesOf(trx, { ...key, device, from: isOpen ? upTo : upTo + 1 })) {
      const made = row.sequence > upTo ? since : open
      made.push(toChange(row))
    }
  }
  return { open, since: since.sort(byPosition) }
}

const changesOf = prepared((db, p: Key & { device: string; from: number }) =>
  db
    .selectFrom('setting_changes')
    .selectAll()
    .where('subject', '=', p.subject)
    .where('field', '=', p.field)
    .where('device_id', '=', p.device)
    .where('sequence', '>=', p.from)
    .orderBy('sequence'),
)

const addChange = prepared((db, row: Row<typeof settingChanges>) => db.insertInto('setting_changes').values(row))

const markLost = prepared((db, p: Key & { device: string; sequence: number; lost: number }) =>
  db
    .updateTable('setting_changes')
    .set({ lost: p.lost })
    .where('subject', '=', p.subject)
    .where('field', '=', p.field)
    .where('device_id', '=', p.device)
    .where('sequence', '=', p.sequence),
)

type Frontier = Row<typeof settingFrontier>

const frontierOf = prepared((db, p: Key) =>
  db.selectFrom('setting_frontier').selectAll().where('subject', '=', p.subject).where('field', '=', p.field),
)

const putLast = prepared((db, { subject, field, device_id, ...to }: Frontier) =>
  db
    .insertInto('setting_frontier')
    .values({ subject, field, device_id, ...to })
    .onConflict(conflict => conflict.columns(['subject', 'field', 'device_id']).doUpdateSet(to)),
)

const moveFrontier = async (trx: Transaction, key: Key, made: readonly SettledChange[]): Promise<void> => {
  const lastOfEach = new Map(made.map(one => [one.change.deviceId, one]))
  for (const { change, value, after } of lastOfEach.values()) {
    const { deviceId: device_id, sequence, position } = change
    const moment = JSON.stringify(after)
    await putLast(trx, { ...key, device_id, sequence, position, value, made: after.count, moment })
  }
}

const nameFlags = prepared((db, p: { subject: string; name: string | null; search: string }) =>
  db
    .updateTable('exceptions')
    .set({ subject: p.name, search: p.search })
    .where('entry_id', 'in', ({ selectFrom }) =>
      selectFrom('setting_changes')
        .select(sql<string>`'lost:' || entry_id || ':' || field`.as('id'))
        .where('subject', '=', p.subject)
        // Written as in the index's own condition: it is used only then.
        .where('lost', '=', sql.lit(1)),
    ),
)

const renameFlags = async (trx: Transaction, { known }: SettingKind, subject: Subject): Promise<void> => {
  if (known.by !== 'name') return
  const name = await known.read(trx, subject.id)
  await nameFlags(trx, { subject: subjectOf(subject), name, search: exceptionSearch({ subject: name }) })
}
