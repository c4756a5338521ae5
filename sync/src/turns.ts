import { setImmediate } from 'node:timers/promises'

/** Tells the time, and calls back after a while. What `after` answers cancels that. */
export interface SyncClock {
  now(): number
  after(ms: number, then: () => void): () => void
}

/**
 * Runs all tasks of a node, one at a time. The node's own tasks and those of its peers alternate, and the peers take turns.
 * So however much one peer sends, neither this PC's entries nor the other peers wait for long. Between two tasks the rest of
 * the process goes on.
 */
export interface Turns<Peer> {
  /** Adds a task of a peer, or of the node itself for null. Settles when it has run or was dropped, and never rejects. */
  run(peer: Peer | null, task: () => Promise<void> | void): Promise<void>
  /** Drops the peer's tasks that still wait. */
  drop(peer: Peer): void
  /** Whether a task of any peer runs or waits. */
  hasPeersWork(): boolean
  /** Settles when no task runs or waits any more. */
  idle(): Promise<void>
}

interface Task {
  work: () => Promise<void> | void
  settle: () => void
}

export const openTurns = <Peer extends object>(failed: (peer: Peer | null, error: unknown) => void): Turns<Peer> => {
  const own: Task[] = []
  /** The peers with tasks, the next one first. */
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
