import type { Port } from './port.ts'

export type { Port } from './port.ts'

export interface ChildOfMain<FromMain> {
  /** A message from main, with the port that came with it. */
  onMessage(message: FromMain, port: Port | null): void
  /** Main has gone without a word. The process ends when this has finished, or after three seconds. */
  onMainGone(): void | Promise<void>
}

export interface Main<ToMain> {
  post(message: ToMain): void
  /** Ends this process once everything that it has posted is on its way. */
  exit(code: number): void
}

export type JoinMain = <ToMain, FromMain>(child: ChildOfMain<FromMain>) => Main<ToMain>
