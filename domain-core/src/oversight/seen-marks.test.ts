import { exchange, openStaffedPcs, type StaffedPc } from '@corvessa/testing'
import { afterEach, expect, test } from 'vitest'

const opened: StaffedPc[] = []
const open = async () => {
  const pcs = await openStaffedPcs('a', 'b')
  opened.push(...pcs)
  return pcs
}
afterEach(async () => {
  for (const pc of opened.splice(0)) await pc.close()
})

const exceptionsOf = async ({ db }: StaffedPc) =>
  (await db.selectFrom('exceptions').select('entry_id').orderBy('position').execute()).map(row => row.entry_id)

const marksOf = ({ db }: StaffedPc) =>
  db.selectFrom('exceptions_seen').select(['entry_id', 'seen_by', 'owner_app_marked_at']).execute()

test('who marked an exception first has seen it, on every PC', async () => {
  const [a, b] = await open()
  const [entryId = ''] = await exceptionsOf(a)
  await b.signIn('manager')
  b.clock.now = a.clock.now + 1000
  await b.core.execute({ type: 'markExceptionSeen', entryId })
  await a.core.execute({ type: 'markExceptionSeen', entryId })
  const [{ sequence = 0 } = {}] = (await a.core.log.heads()).filter(head => head.deviceId === a.core.device.id)
  await a.core.execute({ type: 'markExceptionSeen', entryId })
  expect(await a.core.log.read(a.core.device.id, sequence, 1)).toEqual([])
  await exchange(a, b)
  const first = { entry_id: entryId, seen_by: a.people.owner.staffMemberId, owner_app_marked_at: null }
  for (const pc of [a, b]) expect(await marksOf(pc)).toEqual([first])

  await expect(a.core.execute({ type: 'markExceptionSeen', entryId: 'none' })).rejects.toMatchObject({
    code: 'unknownException',
  })
  await a.signIn('seller')
  await expect(a.core.execute({ type: 'markExceptionSeen', entryId })).rejects.toMatchObject({ code: 'notPermitted' })
})

test("owners' marks from outside are recorded, each with its outcome", async () => {
  const [a] = await open()
  const [first = '', second = ''] = await exceptionsOf(a)
  const { owner, manager } = a.people
  const mark = { exceptionId: first, staffMemberId: owner.staffMemberId, markedAt: 5 }
  const outcomes = await a.core.recordOwnerMarks([
    { ...mark, exceptionId: 'x'.repeat(201) },
    { ...mark, markedAt: 0 },
    null,
    { ...mark, exceptionId: 'none' },
    { ...mark, staffMemberId: manager.staffMemberId },
    mark,
    mark,
    { ...mark, exceptionId: second },
  ])
  expect(outcomes).toEqual([
    'invalid',
    'invalid',
    'invalid',
    'unknownException',
    'notAnOwner',
    'recorded',
    'alreadySeen',
    'recorded',
  ])
  expect(await a.core.recordOwnerMarks('not a list')).toEqual([])
  expect(await marksOf(a)).toContainEqual({ entry_id: first, seen_by: owner.staffMemberId, owner_app_marked_at: 5 })
})

test('only an owner brings records back', async () => {
  const [a] = await open()
  const { owner, manager } = a.people
  const recovery = { source: 'backup' as const, deviceId: null, read: 5, added: 3, by: owner.staffMemberId }
  await a.core.recordRecovery(recovery)
  expect((await a.core.query({ type: 'entries' })).at(-1)).toMatchObject({
    type: 'entriesRecovered',
    payload: recovery,
  })
  const refusals = [
    [{ ...recovery, by: manager.staffMemberId, added: 9 }, 'notPermitted'],
    [{ ...recovery, added: 9 }, 'malformedEntry'],
  ] as const
  for (const [refused, code] of refusals) await expect(a.core.recordRecovery(refused)).rejects.toMatchObject({ code })
})
