/**
 * The process that alone opens the pharmacy's records. Main starts it once in a run; every load of the page asks it over
 * a port of its own.
 */

import { setFlagsFromString } from 'node:v8'
import { joinMain, type Port } from '@corvessa/shell/child'
import { failureName } from '../shared/failure-name.ts'
import type { LanToWriter, WriterToLan } from '../shared/lan-port.ts'
import type { UpdateCloseAnswer, UpdateMoment, UpdateState } from '../shared/updates.ts'
import type { FromWriter, OpenMessage, ToWriter } from '../shared/writer-messages.ts'
import type { NumberedAnswer } from '../shared/writer-requests.ts'
import { openDemo } from './demo/demos.ts'
import { fileStore } from './hardware/hardware-file.ts'
import { tcpPrinter } from './hardware/tcp-printer.ts'
import { windowsSpooler } from './hardware/windows-spooler.ts'
import { openMainServices } from './main-services.ts'
import { noteDamage } from './mended-records.ts'
import { openWriter, type Writer } from './open-writer.ts'
import { fault, refusal } from './page-requests.ts'
import { whyNotOpened } from './why-not-opened.ts'

// By itself V8 lets garbage grow to three times what is in use before it is collected, and never gives that memory back.
// Collecting it at half of what is in use costs no time that could be measured.
setFlagsFromString('--heap-growing-percent=50')

let writer: Writer | null = null
/** The state of updates, which main may tell before the records are open. */
let update: UpdateState = { state: 'none' }

/** Up to so many entries are worked out within a moment, and no progress is shown. */
const WORKED_OUT_AT_ONCE = 5000
/** How often the work so far is saved. Little more than this is lost when the program is ended meanwhile. */
const KEPT_EVERY_MS = 20_000

const openWorkingOut = () => {
  let keptAt = performance.now()
  return (done: number, of: number): boolean => {
    if (of > WORKED_OUT_AT_ONCE) main.post({ type: 'workingOut', done, of })
    const isDue = performance.now() - keptAt >= KEPT_EVERY_MS
    if (isDue) keptAt = performance.now()
    return isDue
  }
}

const open = async ({ seedDemo: mode, hardwareFile, ...message }: OpenMessage): Promise<void> => {
  const spooler = windowsSpooler()
  const demo = mode === 'none' || message.secrets.registered ? null : openDemo(mode)
  try {
    const opened = await openWriter({
      ...message,
      demo,
      hardware: {
        spooler,
        network: tcpPrinter(),
        driver: {
          printPage: async (printer, html) => spooler.seeThrough(printer, await services.printPage(printer, html)),
        },
        store: fileStore(hardwareFile),
        share: { copy: services.copyText, openLink: services.openLink },
      },
      pickFile: services.pickFile,
      onUpdateNow: () => main.post({ type: 'updateNow' }),
      onFirstSetupDone: () => main.post({ type: 'firstSetupDone' }),
      onCloudWanted: () => main.post({ type: 'cloudWanted' }),
      noteWorkedOut: openWorkingOut(),
    })
    // Before any page loads: none may see the made-up pharmacy half made, or signed in as its Owner.
    await demo?.seed(opened.core)
    writer = opened
    writer.updateChanged(update)
    main.post({ type: 'ready', firstSetup: writer.firstSetupState() })
    if (waitingLan) joinLan(waitingLan)
    waitingLan = null
  } catch (error) {
    console.error('writer: could not open the database', error)
    noteDamage(message.file, error, 'canNotSell')
    main.post({ type: 'failed', message: whyNotOpened(error) })
  }
}

const connect = (port: Port<NumberedAnswer>): void => {
  // The new page asks who is signed in. A PIN that the page before it has sent must not change that afterwards.
  writer?.core.giveUpSignIn()
  port.listen(async (request: unknown) => {
    const answer = writer ? await writer.answer(request) : refusal(request, 'internal', "The writer isn't open yet.")
    try {
      port.post(answer)
    } catch (error) {
      port.post(fault(request, error)) // it holds what no message can carry
    }
  })
}

type LanPort = Port<WriterToLan, LanToWriter>

/** The newest port to the LAN process that came before the records were open. */
let waitingLan: LanPort | null = null

const joinLan = (port: LanPort): void => {
  if (!writer) {
    waitingLan?.close()
    waitingLan = port
  } else if (writer.attachLan) {
    writer.attachLan(port).catch(error => console.error("writer: LAN sync couldn't start", error))
  } else port.close()
}

const close = async (): Promise<void> => {
  try {
    await writer?.close()
  } catch (error) {
    console.error("writer: couldn't close the database", error)
  }
}

const closeForUpdate = async (moment: UpdateMoment, folder: string): Promise<void> => {
  let answer: UpdateCloseAnswer = { apply: false, because: 'writing' }
  try {
    if (writer) answer = await writer.closeForUpdate(moment, folder)
  } catch (error) {
    console.error("writer: couldn't weigh the update", failureName(error))
  }
  main.post({ type: 'closedForUpdate', ...answer })
  if (moment !== 'quit' && !answer.apply) return
  await close()
  await main.exit(0)
}

/** Tells main by itself whether this PC may be set up afresh, so that the page can't answer in its place. */
const answerMayLeave = async (isOwner: boolean): Promise<void> => {
  const may = (await writer?.mayLeave(isOwner).catch(() => 'no' as const)) ?? 'no'
  main.post({ type: 'mayLeave', may })
}

const main = joinMain<FromWriter, ToWriter>({
  onMessage: (message, port) => {
    switch (message.type) {
      case 'open':
        void open(message)
        break
      case 'connect':
        if (port) connect(port)
        break
      case 'lanPort':
        if (port) joinLan(port)
        break
      case 'keys':
        writer?.keysChanged(message.keys, message.version, message.timeKeys)
        break
      case 'cloudTime':
        writer?.cloudTime?.(message.sample)
        break
      case 'retirements':
        writer?.retirementsHeard?.(message.retirements)
        break
      case 'cloudHeld':
        writer?.cloudSaid(message.held, message.splits)
        break
      case 'ownerVerified':
        writer?.ownerVerified()
        break
      case 'updateState':
        update = message.update
        writer?.updateChanged(update)
        break
      case 'closeForUpdate':
        void closeForUpdate(message.moment, message.backupDir)
        break
      case 'mayLeave':
        void answerMayLeave(message.isOwner)
        break
      case 'close':
        void close().then(() => main.exit(0))
        break
      case 'pagePrinted':
      case 'shared':
      case 'filePicked':
        services.heard(message)
    }
  },
  onMainGone: close,
})
const services = openMainServices(main.post)
