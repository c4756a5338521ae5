import { isLockedOut, type ProtectedActionKind } from '@corvessa/domain-core/rules'
import { useEffect, useState } from 'react'
import { flushSync } from 'react-dom'
import { writerClient } from '../clients/writer-client.ts'
import { useClock } from '../formats/clock.ts'
import { useKeyHold } from '../keys/use-key-hold.ts'
import { useNewestRead } from '../reads/newest-read.ts'
import type { Approver } from './approver-step.tsx'

/** Who may approve a kind of action. What is typed before they are known comes back once they are on the screen. */
export const useApprovers = (action: ProtectedActionKind) => {
  const keyHold = useKeyHold({ toHandlers: true, escapeGoesThrough: true, holdUntilListed: true })
  const newest = useNewestRead()
  const now = useClock()
  const [approvers, setApprovers] = useState<readonly Approver[] | null>(null)

  useEffect(() => {
    const reading = writerClient.query({ type: 'approvers', action }).catch(() => [])
    void newest.take(reading, read => {
      flushSync(() => setApprovers(read))
      keyHold.listed()
    })
  }, [action, keyHold, newest])

  return {
    approvers,
    now,
    available: (approvers ?? []).filter(({ lockedUntil }) => !isLockedOut(lockedUntil, now)),
    lock: (staffMemberId: string, lockedUntil: number) =>
      setApprovers(
        all => all?.map(one => (one.staffMemberId === staffMemberId ? { ...one, lockedUntil } : one)) ?? null,
      ),
  }
}
