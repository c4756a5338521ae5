/** Keeps a LAN process running beside the writer, and connects the two. */
import path from 'node:path'
import type { ChannelEnd, Child, Desktop } from '@corvessa/shell'
import type { FromLan, LanOpenMessage, ToLan } from '../shared/lan-messages.ts'

const LAN_RESTART_FIRST_MS = 2_000
const LAN_RESTART_MAX_MS = 60_000
/** A process that ran this long is started again after the shortest wait. */
const LAN_RAN_LONG_MS = 60_000

export interface LanProcessDeps {
  desktop: Pick<Desktop, 'startChild' | 'channel'>
  /** Makes the first message to each process that starts. */
  openMessage(): LanOpenMessage
  giveWriter(end: ChannelEnd): void
  heard(message: FromLan): void
}

export interface LanProcess {
  /** Sends a message to the process. Without one it is lost: the next process gets the latest state in `openMessage`. */
  post(message: ToLan): void
  stop(): void
}

export const startLan = ({ desktop, openMessage, giveWriter, heard }: LanProcessDeps): LanProcess => {
  let current: Child<ToLan> | null = null
  let stopped = false

  const start = (wait: number): void => {
    if (stopped) return
    const startedAt = performance.now()
    const child = desktop.startChild<ToLan, FromLan>({
      name: 'Corvessa LAN',
      file: path.join(import.meta.dirname, '../lan/lan.ts'),
      onMessage: heard,
      onExit: () => {
        current = null
        const next = performance.now() - startedAt > LAN_RAN_LONG_MS ? LAN_RESTART_FIRST_MS : wait
        setTimeout(start, next, Math.min(2 * next, LAN_RESTART_MAX_MS)).unref()
      },
    })
    current = child
    const [writerEnd, lanEnd] = desktop.channel()
    giveWriter(writerEnd)
    child.post(openMessage(), lanEnd)
  }

  start(LAN_RESTART_FIRST_MS)
  return {
    post: message => current?.post(message),
    stop: () => {
      stopped = true
      current?.kill()
    },
  }
}
