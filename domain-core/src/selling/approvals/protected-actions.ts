/**
 * The person who is signed in asks for a protected action. Somebody who may approve it does so at the same counter, with
 * their PIN and a reason; that may be the same person. The approval is recorded at once, and held for the command that
 * carries the action out.
 */
import type { Db, Transaction } from '../../database/tables.ts'
import type { ActivityLine } from '../../oversight/activity-line.ts'
import { type Actor, type ActorFor, permissionsOf, type RequireActor, type WriteAs } from '../../people/actor.ts'
import { readRoles } from '../../people/roles.ts'
import { type PinChecks, readLockouts, startAfresh } from '../../people/sign-in.ts'
import { readStaffHere } from '../../people/staff-members.ts'
import { entryType } from '../../projections/entry-type.ts'
import { fields, type Is, isText, orNone } from '../../projections/payload-fields.ts'
import { isRecord, trimmedOrNull, type Unchecked } from '../../vocabulary/checks.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { type Approval, approvalLine, type HeldApprovals, type ProtectedAction } from './approval.ts'
import {
  isProtectedActionKind,
  isReasonFor,
  MAX_REASON_NOTE_LENGTH,
  needsNote,
  PROTECTED_ACTIONS,
  type ProtectedActionKind,
} from './protected-actions-list.ts'

/** A protected action as the page sent it, with its fields still unchecked. */
export type AskedAction = Readonly<Record<string, unknown>>

/**
 * Checks whether the person who asks can do the action at all, and refuses otherwise. Answers the action in exactly the form
 * in which its command will take the approval.
 */
export type CheckAction<K extends ProtectedActionKind> = (
  trx: Transaction,
  asked: AskedAction,
  by: { requester: Actor; reason: string },
) => Promise<Extract<ProtectedAction, { kind: K }>>

export type ActionChecks = { readonly [K in ProtectedActionKind]: CheckAction<K> }

export interface ProtectedActionsDeps extends PinChecks {
  db: Db
  scope: Scope
  device: { id: string }
  clock: { correctedNow(): number }
  ids: { next(): string }
  writeAs: WriteAs
  requireActor: RequireActor
  actorFor: ActorFor
  sessionNumber: () => number
  approvals: HeldApprovals
  checks: ActionChecks
}

export const openProtectedActions = (deps: ProtectedActionsDeps) => {
  const { db, scope, device, clock, ids, writeAs, requireActor, actorFor, sessionNumber, approvals, checks } = deps

  const findApprover = async (trx: Transaction, kind: ProtectedActionKind, approverId: unknown): Promise<Actor> => {
    const approver = typeof approverId === 'string' ? await actorFor(trx, approverId) : null
    if (!approver) return refuse('unknownStaffMember', `No Staff Member ${approverId} here.`)
    const { name, mustChangePin } = approver.staff
    if (!approver.permissions.has(PROTECTED_ACTIONS[kind].approver)) {
      refuse('notPermitted', `${name} can't approve that.`)
    }
    if (mustChangePin) refuse('mustChangePin', `${name} must choose their own PIN first.`)
    return approver
  }

  return {
    commands: {
      approveProtectedAction: async (command: {
        action: ProtectedAction
        approverId: string
        pin: string
        reason: string
        note?: string | null
      }) => {
        const asked: unknown = command.action
        const kind = readKind(isRecord(asked) ? asked.kind : null)
        const { reason, note } = checkReason(kind, command)
        const approvalId = ids.next()
        const attempt = await deps.checkPinFirst(command.approverId, command.pin)
        const answer = await writeAs(PROTECTED_ACTIONS[kind].requester, async (trx, add, requester) => {
          const session = sessionNumber()
          const action = await checks[kind](trx, asked as AskedAction, { requester, reason })
          const { staff: approver } = await findApprover(trx, kind, command.approverId)
          const refusal = await deps.checkPin(trx, add, approver, attempt)
          if (refusal) return refusal
          const said = {
            approvalId,
            requestedBy: requester.staff.staffMemberId,
            approvedBy: approver.staffMemberId,
            reason,
            note,
          }
          await add('protectedActionApproved', { ...said, action })
          const approval = { ...said, approvedAt: clock.correctedNow() }
          return { outcome: 'approved' as const, approval, session, action }
        })
        if (answer.outcome !== 'approved') return answer
        approvals.hold(answer.approval, answer.session, answer.action)
        return { outcome: answer.outcome, approvalId }
      },
    },

    queries: {
      /** The people who may approve actions of a kind. The person who asks is among them if they may. */
      approvers: async ({ action }: { action: ProtectedActionKind }) => {
        const { approver: permission } = PROTECTED_ACTIONS[readKind(action)]
        await requireActor(db)
        const roles = await readRoles(db, scope.businessId)
        const lockouts = await readLockouts(db, device.id, clock.correctedNow())
        return (await readStaffHere(db, scope))
          .filter(staff => !staff.mustChangePin && permissionsOf(staff, roles).includes(permission))
          .map(({ staffMemberId, name, owner, roleIds }) => ({
            staffMemberId,
            name,
            owner,
            roleNames: roles.filter(({ roleId }) => roleIds.includes(roleId)).map(role => role.name),
            /** When their lockout on this PC ends. */
            lockedUntil: lockouts.get(staffMemberId) ?? null,
          }))
      },
    },
  }
}

const readKind = (value: unknown): ProtectedActionKind =>
  isProtectedActionKind(value) ? value : refuse('invalidApproval', "That isn't a Protected Action.")

const checkReason = (
  kind: ProtectedActionKind,
  given: Unchecked<{ reason: string; note?: string | null }>,
): Pick<Approval, 'reason' | 'note'> => {
  const { reason } = given
  if (!isReasonFor(kind, reason)) return refuse('invalidReason', 'Pick a reason from the list.')
  const note = typeof given.note === 'string' ? trimmedOrNull(given.note) : null
  if (note !== null && note.length > MAX_REASON_NOTE_LENGTH) {
    refuse('invalidReason', `A reason's text is at most ${MAX_REASON_NOTE_LENGTH} characters.`)
  }
  if (note === null && needsNote(reason)) refuse('invalidReason', 'Say what the other reason is.')
  return { reason, note }
}

/** The entry's time is when the approval was given. It stays on record even if the action is never carried out. */
export interface ProtectedActionApproved extends Omit<Approval, 'approvedAt'> {
  action: ProtectedAction
}

const isAction: Is<ProtectedAction> = (value): value is ProtectedAction =>
  isRecord(value) && isProtectedActionKind(value.kind)

/** What the activity log shows of the action, whatever its kind. */
const namedBy = (action: ProtectedAction): Partial<ActivityLine> => {
  interface Names {
    kind: string
    unitPrice?: number
    amount?: number
    stockItemId?: string
    batchNumber?: string | null
    saleId?: string
    creditAccountId?: string
  }
  const { kind, unitPrice, amount = unitPrice, stockItemId, batchNumber, saleId, creditAccountId }: Names = action
  return { subject: kind, amount, goodsId: stockItemId, batchNumber, saleId, creditAccountId }
}

export const protectedActionEntries = {
  protectedActionApproved: entryType<ProtectedActionApproved>({
    version: 1,
    carries: fields<ProtectedActionApproved>({
      approvalId: isText,
      action: isAction,
      requestedBy: isText,
      approvedBy: isText,
      reason: isText,
      note: orNone(isText),
    }),
    needs: ({ action }) => PROTECTED_ACTIONS[action.kind].approver,
    doer: ({ approvedBy }) => approvedBy,
    activity: payload => ({ activityType: 'approval', ...approvalLine(payload), ...namedBy(payload.action) }),
    apply: (trx, entry, position) => startAfresh(trx, entry, position, entry.payload.approvedBy),
  }),
}
