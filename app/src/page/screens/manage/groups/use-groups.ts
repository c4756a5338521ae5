import { useRef } from 'react'
import { type RowOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { useRead } from '../../../kit/reads/use-read.ts'

export type ProductGroup = RowOf<'productGroups'>

/**
 * The groups, in the order of their pills, and the changes to them:
 *
 * 1. Changes are sent one after the other, in the order in which they were made.
 * 2. Once all are recorded, or refused, the groups are read again.
 * 3. A group that was moved shows in its new place at once, and no read that began earlier puts it back.
 */
export const useGroups = () => {
  const read = useRead(() => writerClient.query({ type: 'productGroups' }))
  const last = useRef<Promise<unknown>>(Promise.resolve())
  const waiting = useRef(0)

  const write = async <Answer>(work: () => Promise<Answer>): Promise<Answer> => {
    waiting.current++
    const mine = last.current.then(work)
    last.current = mine.catch(() => {})
    try {
      return await mine
    } finally {
      waiting.current--
      if (waiting.current === 0) await read.refresh()
    }
  }

  /** Moves a group by one place: up with -1, down with 1. */
  const move = async (groupId: string, step: -1 | 1): Promise<void> => {
    const groups = [...(read.value ?? [])]
    const at = groups.findIndex(group => group.groupId === groupId)
    const group = groups[at]
    const neighbour = groups[at + step]
    if (!group || !neighbour) return
    groups[at] = neighbour
    groups[at + step] = group
    read.put(groups)
    const groupIds = groups.map(one => one.groupId)
    await write(() => writerClient.execute({ type: 'reorderProductGroups', groupIds }))
  }

  return { read, write, move }
}

export type Groups = ReturnType<typeof useGroups>
