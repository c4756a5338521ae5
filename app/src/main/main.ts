/**
 * The program that the user starts at the counter. It holds this PC's secrets, starts the writer, which alone opens the
 * records, and shows the one window. A PC that is not set up yet has the window without a writer.
 */
import { existsSync } from 'node:fs'
import path from 'node:path'
import { isRecord } from '@corvessa/domain-core/signed'
import { type DesktopWindow, openDesktop } from '@corvessa/shell'
import { sessionEnds } from '@corvessa/shell/system'
import { pageBridge } from '../bridge/page-bridge.ts'
import { DEVICE_SETUP, WRITER_PORT } from '../shared/channels.ts'
import { UPDATE_BACKUPS } from '../shared/database-files.ts'
import type { DeviceSecrets } from '../shared/device-secrets.ts'
import type { DeviceAnswer, DeviceCall, LanAnswer, LanCall, WorkingOut } from '../shared/device-setup.ts'
import { t } from '../shared/texts/index.ts'
import { type CloudSide, openCloudSide } from './cloud-side.ts'
import { refuseWatchedLaunch } from './guarded-launch.ts'
import { openLanSide } from './lan-side.ts'
import { openQuitOrder } from './quit-order.ts'
import { cloudUrlFrom, demoModeOf, runFlags, switchValue, windowMode } from './run-flags.ts'
import { loadOrCreateDeviceSecrets, writeSealedDevice } from './sealed-device.ts'
import { type DeviceSetup, type DeviceSetupDeps, openDeviceSetup } from './setup/device-setup.ts'
import { logUpdateConfig } from './update-config.ts'
import type { Updates } from './updates/open-updates.ts'
import { startUpdates } from './updates/start-updates.ts'
import { chainMarkFile, startWriter, type WriterProcess } from './writer-process.ts'

const APP_NAME = 'Corvessa'
const APP_ID = 'com.corvessa.counter'
const appFolder = path.join(import.meta.dirname, '../..')

/** The page of a full window on the screen that most counters have. */
const HIDDEN_PAGE = { width: 1366, height: 696 }

const desktop = openDesktop({
  name: APP_NAME,
  id: APP_ID,
  folder: appFolder,
  userData: switchValue(process.argv, 'user-data-dir'),
  dialogAnswer: switchValue(process.argv, 'dialog-answer'),
})
const flags = runFlags(desktop.packaged, desktop.args, process.env.CORVESSA_CLOUD_URL)
const { argv } = flags
const hidden = windowMode(argv) === 'hidden'
const demoMode = demoModeOf(argv)

const deviceFile = path.join(desktop.paths.userData, 'device.sealed')

let writer: WriterProcess | null = null
let cloud: CloudSide | null = null
const lan = openLanSide(desktop, argv, {
  toWriter: (message, end) => writer?.post(message, end),
  keysWanted: () => cloud?.keysWanted(),
})
let window: DesktopWindow | null = null
let updates: Updates | null = null
let failing = false
const quitOrder = openQuitOrder({
  desktop,
  writer: () => writer,
  updates: () => updates,
  stopLan: lan.stop,
  backupDir: path.join(desktop.paths.userData, UPDATE_BACKUPS),
  sessionEnds,
})
/** How far the writer has come with working the records out anew. `worksOut` resolves when that begins. */
let workingOut: WorkingOut | null = null
const worksOut = Promise.withResolvers<void>()
/**
 * Whether the page is connected with the writer. A page that was loaded before this PC was set up isn't, and is loaded again.
 */
let pageHasWriter = false
/** Whether the program is ending. A process that stops then is no failure. */
const ending = () => failing || quitOrder.quitting()

/** Shows why the program can't go on, and ends it. The promise never resolves, so the caller doesn't go on either. */
const fail = async (message: string, title = t('startup.title')): Promise<never> => {
  if (ending()) return new Promise(() => {})
  failing = true
  if (hidden) console.error(`${title}: ${message}`)
  else await desktop.errorBox(title, message)
  return desktop.exit(1)
}

desktop.onQuit(() => (failing ? 'hold' : quitOrder.quit()))

const start = async (): Promise<void> => {
  if (desktop.packaged) refuseWatchedLaunch([...process.execArgv, ...desktop.args], process.env)
  if (!(await desktop.becomeOnlyCopy(comeForward))) desktop.exit(0)
  const setup = openDeviceSetup({
    file: deviceFile,
    sealer: desktop.sealer,
    cloudUrl: cloudUrlFrom(flags),
    codes: !argv.includes('--no-pairing-codes'),
    openDevice,
    onOwnerVerified: () => writer?.post({ type: 'ownerVerified' }),
    mayLeave: async isOwner => {
      const may = await writer?.mayLeave(isOwner)
      return may && !quitOrder.mayEnd() ? may : 'no'
    },
    startAgain: quitOrder.startAgain,
  })
  if (desktop.sealer.available() === 'none') return fail(t('startup.noDpapi'))
  if (desktop.packaged) logUpdateConfig(desktop.paths.resources)
  // The browser takes as long to start as the writer to open the records, so both begin now.
  const madeUp = () => loadOrCreateDeviceSecrets(deviceFile, desktop.sealer)
  const opened = setup.start(demoMode === 'none' ? null : madeUp)
  // Both are waited for: a failing disk stops both, and the writer, which reports that by itself, knows more of the reason.
  for (const part of await Promise.allSettled([opened, openCounterWindow(setup, opened)])) {
    if (part.status === 'rejected') throw part.reason
  }
}

/** Starts the writer, and resolves once it has opened the records. */
const openDevice: DeviceSetupDeps['openDevice'] = async (secrets, { ownerVerified, firstSetupDone }) => {
  const { userData } = desktop.paths
  const { identity, registered } = secrets
  const open = {
    type: 'open',
    file: path.join(userData, 'pharmacy.db'),
    secrets,
    seedDemo: registered ? 'none' : demoMode,
    hardwareFile: path.join(userData, 'hardware.json'),
    chainMarkFile: chainMarkFile(desktop, identity.id),
    ownerVerified,
    lanKeys: registered ? lan.heldKeys(identity.pharmacyId) : null,
    lanSync: lan.sync,
  } as const
  let hasOpened = false
  writer = startWriter(desktop, open, {
    workingOut: (done, of) => {
      workingOut = { kind: 'workingOut', done, of }
      worksOut.resolve()
    },
    firstSetupDone: () => {
      firstSetupDone()
      cloud?.firstSetupDone()
    },
    updateNow: quitOrder.updateNow,
    closedForUpdate: quitOrder.closedForUpdate,
    cloudWanted: () => cloud?.cloudWanted(),
    exited: code => {
      if (quitOrder.writerExited()) return
      void fail(t('startup.writerStopped', { code }), t(hasOpened ? 'startup.stoppedTitle' : 'startup.title'))
    },
  })
  const answer = await writer.firstAnswer
  workingOut = null
  if (answer.type === 'failed') return fail(t('startup.noDatabase', { reason: answer.message }))
  hasOpened = true
  if (!ending()) startBeside(secrets, answer.firstSetup === 'done')
  const owner = answer.firstSetup === 'ownerPin' ? registered?.setup?.owner : undefined
  return {
    kind: 'ready',
    registered: registered !== undefined,
    ownerToSetUp: owner ? { name: owner.name, signInFirst: !ownerVerified } : null,
  }
}

/** Starts what runs beside the writer once it has opened the records. */
const startBeside = (secrets: DeviceSecrets, isOwnerSetUp: boolean): void => {
  const { registered } = secrets
  if (registered) {
    lan.start(secrets)
    cloud = openCloudSide({
      secrets: { ...secrets, registered },
      takeKeys: lan.takeKeys,
      toWriter: message => writer?.post(message),
      keep: device => {
        // A PC that is set up afresh at this moment has left its file, and must not come back.
        if (existsSync(deviceFile)) writeSealedDevice(deviceFile, desktop.sealer, { device })
      },
    })
    if (registered.setup && isOwnerSetUp) cloud.firstSetupDone()
  }
  updates = startUpdates({
    desktop,
    argv,
    secrets,
    changed: update => {
      writer?.post({ type: 'updateState', update })
      quitOrder.considerStartRestart()
    },
  })
}

/** Until `opened` resolves, the page isn't told what this PC is, and shows only how far the records are worked out. */
const openCounterWindow = async (setup: DeviceSetup, opened: Promise<void>): Promise<void> => {
  window = await desktop.openWindow({
    title: t('app.name'),
    opening: t('startup.opening'),
    icon: path.join(import.meta.dirname, 'icon.png'),
    background: '#f4f5f2',
    page: path.join(appFolder, 'dist/page'),
    bridge: pageBridge,
    calls: {
      [DEVICE_SETUP]: async (asked): Promise<DeviceAnswer | LanAnswer> => {
        // The members of a call are checked where they are used.
        const call = (isRecord(asked) ? asked : {}) as unknown as DeviceCall | LanCall
        if (call.kind === 'lanListening' || call.kind === 'lanFirewall' || call.kind === 'allowLanFirewall') {
          return lan.answer(call)
        }
        if (call.kind === 'status') await Promise.race([opened, worksOut.promise])
        if (call.kind === 'status' && workingOut) return { ok: true, status: workingOut }
        await opened
        const answer = await setup.answer(call)
        if (!answer.ok) return answer
        if (answer.status.kind !== 'ready') pageHasWriter = false
        else if (!pageHasWriter) setImmediate(() => window?.reload())
        return answer
      },
    },
    hidden: hidden ? HIDDEN_PAGE : undefined,
    debugPort: argv.includes('--debug-port'),
    onLoad: loaded => {
      quitOrder.pageLoaded()
      pageHasWriter = writer !== null
      if (!writer) return
      const [writerEnd, pageEnd] = desktop.channel()
      writer.post({ type: 'connect' }, writerEnd)
      loaded.givePort(WRITER_PORT, pageEnd)
    },
  })
}

/** Another start of the program, while this one runs, only brings its window forward. */
const comeForward = () => {
  window?.focus().catch(error => console.error("main: the window couldn't come forward", error))
}

start().catch(error => fail(t('startup.failed', { reason: String(error) })))
