import { useState } from 'react'
import type { Pc, PcList } from '../../../shared/writer-requests.ts'
import { writerClient } from '../clients/writer-client.ts'
import { usePoll } from './use-poll.ts'
import { useRead } from './use-read.ts'

const PCS_POLL_MS = 10_000
const THREE_DAYS_MS = 3 * 24 * 60 * 60 * 1000

/** The pharmacy's PCs, read again and again. When that fails, the last list stays. */
export const usePcsList = (key = ''): PcList | null => {
  const [list, setList] = useState<PcList | null>(null)
  usePoll(writerClient.pcs, setList, PCS_POLL_MS, { key })
  return list
}

export const hasSeveralPcs = (list: PcList | null): boolean => list?.registered === true && list.pcs.length > 1

/** True also until the list has come. */
export const useSeveralPcs = (key = ''): boolean => {
  const list = useRead(writerClient.pcs, key).value
  return list === null || hasSeveralPcs(list)
}

export const unseenForThreeDays = ({ on, lastSeenAt }: Pick<Pc, 'on' | 'lastSeenAt'>, now: number): boolean =>
  !on && lastSeenAt !== null && now - lastSeenAt >= THREE_DAYS_MS
