/**
 * Starts the writer, the process that owns the records: once in a run, and never again. It is told who this PC is, and answers
 * first whether it could open the records.
 */
import path from 'node:path'
import type { ChannelEnd, Desktop } from '@corvessa/shell'
import type { MayLeave } from '../shared/retirements.ts'
import type { UpdateCloseAnswer } from '../shared/updates.ts'
import type { FromWriter, OpenMessage, ToWriter } from '../shared/writer-messages.ts'
import { openDeskServices } from './desk-services.ts'

export interface WriterProcess {
  firstAnswer: Promise<Extract<FromWriter, { type: 'ready' | 'failed' }>>
  post(message: ToWriter, port?: ChannelEnd): void
  /**
   * Whether this PC may be set up afresh. `isOwner`: its Owner has just proved who they are. Not to be called again before it
   * has answered.
   */
  mayLeave(isOwner: boolean): Promise<MayLeave>
}

export interface WriterEvents {
  workingOut(done: number, of: number): void
  cloudWanted(): void
  firstSetupDone(): void
  updateNow(): void
  closedForUpdate(answer: UpdateCloseAnswer): void
  exited(code: number): void
}

export const startWriter = (desktop: Desktop, open: OpenMessage, events: WriterEvents): WriterProcess => {
  const first = Promise.withResolvers<Extract<FromWriter, { type: 'ready' | 'failed' }>>()
  let mayLeave = Promise.withResolvers<MayLeave>()
  const writer = desktop.startChild<ToWriter, FromWriter>({
    name: 'Corvessa writer',
    file: path.join(import.meta.dirname, '../writer/writer.ts'),
    semiSpaceMiB: 16,
    onMessage: message => {
      switch (message.type) {
        case 'ready':
        case 'failed':
          first.resolve(message)
          break
        case 'workingOut':
          events.workingOut(message.done, message.of)
          break
        case 'printPage':
          void services.printPage(message)
          break
        case 'share':
          void services.share(message)
          break
        case 'pickFile':
          void services.pickFile(message)
          break
        case 'mayLeave':
          mayLeave.resolve(message.may)
          break
        case 'cloudWanted':
          events.cloudWanted()
          break
        case 'firstSetupDone':
          events.firstSetupDone()
          break
        case 'updateNow':
          events.updateNow()
          break
        case 'closedForUpdate':
          events.closedForUpdate(message)
      }
    },
    onExit: events.exited,
  })
  const services = openDeskServices(desktop, answer => writer.post(answer))
  writer.post(open)
  return {
    firstAnswer: first.promise,
    post: writer.post,
    mayLeave: isOwner => {
      mayLeave = Promise.withResolvers()
      writer.post({ type: 'mayLeave', isOwner })
      return mayLeave.promise
    },
  }
}

/**
 * Where the PC marks how far its own records have come. It stands outside the data folder, so that an older copy of that
 * folder put back in its place is noticed.
 */
export const chainMarkFile = ({ packaged, paths }: Pick<Desktop, 'packaged' | 'paths'>, deviceId: string): string => {
  const folder =
    packaged && process.platform === 'win32'
      ? path.join(paths.userData, '../../Local/Corvessa Chain')
      : `${paths.userData}-chain`
  return path.join(folder, `${deviceId}.mark`)
}
