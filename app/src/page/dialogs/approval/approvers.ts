import { isLockedOut, type ProtectedActionKind } from '@corvessa/domain-core/rules'
import { useEffect, useEffectEvent, useState } from 'react'
import { writerClient } from '../../kit/clients/writer-client.ts'
import { useClock } from '../../kit/formats/clock.ts'
import { useKeyHold } from '../../kit/keys/use-key-hold.ts'
import { useNewestRead } from '../../kit/reads/newest-read.ts'
import type { Approver } from './approver-step.tsx'

/** The people who may approve a kind of action. Keys typed before their list is read wait for it. */
export const useApprovers = (action: ProtectedActionKind) => {
  const newest = useNewestRead()
  const now = useClock()
  const [{ approvers, failed }, setRead] = useState<{ approvers: readonly Approver[] | null; failed: boolean }>({
    approvers: null,
    failed: false,
  })

  useKeyHold({ escapeGoesThrough: true, ready: approvers !== null || failed })

  const read = () => {
    const reading = writerClient.query({ type: 'approvers', action }).catch(() => null)
    void newest.take(reading, answer => setRead({ approvers: answer, failed: answer === null }))
  }
  const firstRead = useEffectEvent(read)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each action has approvers of its own
  useEffect(() => firstRead(), [action])

  return {
    approvers,
    failed,
    readAgain: read,
    now,
    available: (approvers ?? []).filter(({ lockedUntil }) => !isLockedOut(lockedUntil, now)),
    lock: (staffMemberId: string, lockedUntil: number) =>
      setRead(({ approvers: all, ...rest }) => ({
        ...rest,
        approvers: all?.map(one => (one.staffMemberId === staffMemberId ? { ...one, lockedUntil } : one)) ?? null,
      })),
  }
}
