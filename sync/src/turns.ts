import { setImmediate } from 'node:timers/promises'

/** What tells the time, and calls back after so long; answers what cancels the call. */
export interface SyncClock {
  now(): number
  after(ms: number, then: () => void): () => void
}

/**
 * All that a node does, one task at a time. The node's own tasks and those of its peers alternate, and the peers take
 * turns: however much one of them sends, neither this PC's entries nor another peer's wait for long. Between two tasks
 * everything else that the process does has its turn.
 */
export interface Turns<Peer> {
  /** Of a peer, or the node's own for null. Settles once the task has run or was dropped, and never fails. */
  run(peer: Peer | null, task: () => Promise<void> | void): Promise<void>
  /** What waits of the peer is never run. */
  drop(peer: Peer): void
  /** Whether a peer's task is running or waits. */
  hasPeersWork(): boolean
  /** Settles once nothing runs or waits any more. */
  idle(): Promise<void>
}

interface Task {
  work: () => Promise<void> | void
  settle: () => void
}

export const openTurns = <Peer extends object>(failed: (peer: Peer | null, error: unknown) => void): Turns<Peer> => {
  const own: Task[] = []
  /** In the order of their turns. */
  const peers = new Map<Peer, Task[]>()
  let isRunning = false
  let isPeersTurn = false
  let ended = Promise.resolve()

  const next = (lastWasOwn: boolean): { peer: Peer | null; task: Task } | null => {
    const [first] = peers
    if (own.length > 0 && !(lastWasOwn && first)) return { peer: null, task: own.shift()! }
    if (!first) return null
    const [peer, tasks] = first
    const task = tasks.shift()!
    peers.delete(peer)
    if (tasks.length > 0) peers.set(peer, tasks)
    return { peer, task }
  }

  const runAll = async (): Promise<void> => {
    let lastWasOwn = false
    for (;;) {
      await setImmediate()
      const turn = next(lastWasOwn)
      if (!turn) break
      lastWasOwn = turn.peer === null
      isPeersTurn = !lastWasOwn
      try {
        await turn.task.work()
      } catch (error) {
        failed(turn.peer, error)
      }
      isPeersTurn = false
      turn.task.settle()
    }
    isRunning = false
  }

  return {
    run: (peer, work) =>
      new Promise(settle => {
        const task = { work, settle }
        if (peer === null) own.push(task)
        else {
          const waiting = peers.get(peer)
          if (waiting) waiting.push(task)
          else peers.set(peer, [task])
        }
        if (isRunning) return
        isRunning = true
        ended = runAll()
      }),
    drop: peer => {
      const dropped = peers.get(peer) ?? []
      peers.delete(peer)
      for (const { settle } of dropped) settle()
    },
    hasPeersWork: () => isPeersTurn || peers.size > 0,
    idle: async () => {
      while (isRunning) await ended
    },
  }
}
