/**
 * Decides which close of a till counts: the first one by position. A second one is flagged. The till's opening, its closes
 * and the retirement of its PC may come to a PC in any order, and each of them has it decided anew.
 */
import { prepared } from '../../database/prepared.ts'
import type { Row } from '../../database/table.ts'
import type { Transaction } from '../../database/tables.ts'
import type { Entry } from '../../log/entry.ts'
import { flagDerived, unflagDerivedMany } from '../../oversight/exceptions.ts'
import type { DeviceRetired } from '../../oversight/retirements.ts'
import type { TillSessionClosed, TillSessionOpened } from './till-sessions.ts'
import type { tillSessions } from './tills.ts'

interface Till {
  session: string
  device: string
}

const tillsCalled = prepared((db, p: { session: string }) =>
  db
    .selectFrom('till_sessions')
    .select(['id as session', 'device_id as device'])
    .where('id', '=', p.session)
    .orderBy('device_id'),
)

const closedElsewhere = prepared((db, p: { device: string }) =>
  db
    .selectFrom('till_sessions as till')
    .innerJoin('till_closes as close', 'close.till_session_id', 'till.id')
    .select('till.id as session')
    .distinct()
    .where('till.device_id', '=', p.device)
    .where('close.device_id', '!=', p.device),
)

/** All closes of the till, by position, with the retirement of its PC. */
const closesHeard = prepared((db, p: Till) =>
  db
    .selectFrom('till_closes as close')
    .innerJoin('entries', 'entries.id', 'close.entry_id')
    .leftJoin('retired_devices as retired', join => join.on('retired.device_id', '=', p.device))
    .selectAll('close')
    .select(['entries.payload', 'retired.position as retired_position', 'retired.earliest_at'])
    .where('close.till_session_id', '=', p.session)
    .orderBy('close.position'),
)

/**
 * The closes that count, by position: those of the till's own PC, and those that other PCs made because it was retired. These
 * say so. Earlier programs' don't: they count if they lie after the retirement, or, where a PC with a fast clock recorded it,
 * if their time does.
 */
const closesOf = async (trx: Transaction, till: Till) =>
  (await closesHeard(trx, till)).filter(({ retired_position, earliest_at, payload, ...close }) => {
    if (close.device_id === till.device) return true
    if (retired_position === null || earliest_at === null) return false
    if ((JSON.parse(payload) as TillSessionClosed).retiredDeviceId === till.device) return true
    return close.position > retired_position || close.closed_at >= earliest_at
  })

export type Closed = Pick<
  Row<typeof tillSessions>,
  'closed_by' | 'closed_at' | 'expected_cash' | 'counted_cash' | 'variance'
>

const closeSession = prepared((db, p: Till & Closed) =>
  db
    .updateTable('till_sessions')
    .set({
      closed_by: p.closed_by,
      closed_at: p.closed_at,
      expected_cash: p.expected_cash,
      counted_cash: p.counted_cash,
      variance: p.variance,
    })
    .where('id', '=', p.session)
    .where('device_id', '=', p.device),
)

const closedTwiceId = (tillSessionId: string): string => `tillClosedTwice:${tillSessionId}`

/** The first close counts, with its variance. All later ones make one exception, which tells both counts. */
const settleCloses = async (trx: Transaction, till: Till): Promise<void> => {
  const [first, ...later] = await closesOf(trx, till)
  if (!first) return
  const { closed_by, closed_at, expected_cash, counted_cash, variance } = first
  await closeSession(trx, { ...till, closed_by, closed_at, expected_cash, counted_cash, variance })
  const [second] = later
  if (!second) return
  const flag = closedTwiceId(till.session)
  await unflagDerivedMany(trx, [flag, ...later.map(close => close.entry_id)])
  const raiser = { correctedTime: second.closed_at, deviceId: second.device_id }
  await flagDerived(trx, flag, raiser, second.position, {
    kind: 'tillClosedTwice',
    staffMemberId: second.closed_by,
    by: first.closed_by,
    amount: second.counted_cash,
    count: later.length,
    detail: String(first.counted_cash),
  })
}

/** The tills that the entry may open, close, or let others close. */
const sessionsOf = async (trx: Transaction, { type, payload }: Entry): Promise<string[]> => {
  if (type === 'tillSessionOpened') return [(payload as TillSessionOpened).tillSessionId]
  if (type === 'tillSessionClosed') return [(payload as TillSessionClosed).tillSessionId]
  if (type !== 'deviceRetired') return []
  const { deviceId } = (payload as DeviceRetired).retirement
  return (await closedElsewhere(trx, { device: deviceId })).map(({ session }) => session)
}

/** To be called after a close has raised its own exception, which this may take back. */
export const settleTillCloses = async (trx: Transaction, entry: Entry): Promise<void> => {
  for (const session of await sessionsOf(trx, entry)) {
    for (const till of await tillsCalled(trx, { session })) await settleCloses(trx, till)
  }
}
