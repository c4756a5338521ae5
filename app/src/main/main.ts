/**
 * The program that the user starts at the counter. It holds this PC's secrets, starts the writer, which alone opens the
 * records, and shows the one window. A PC that is not set up yet has the window without a writer.
 */
import path from 'node:path'
import { type DesktopWindow, openDesktop } from '@corvessa/shell'
import { sessionEnds } from '@corvessa/shell/system'
import { pageBridge } from '../bridge/page-bridge.ts'
import { DEVICE_SETUP, WRITER_PORT } from '../shared/channels.ts'
import type { DeviceSecrets } from '../shared/device-secrets.ts'
import type { DeviceAnswer, DeviceStatus, LanAnswer } from '../shared/device-setup.ts'
import { t } from '../shared/texts/index.ts'
import { refuseWatchedLaunch } from './guarded-launch.ts'
import { openLanSide } from './lan-side.ts'
import { openQuitOrder } from './quit-order.ts'
import { cloudUrlFrom, demoModeOf, runFlags, switchValue, windowMode } from './run-flags.ts'
import { loadOrCreateDeviceSecrets, readSealedDevice } from './sealed-device.ts'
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

let status: DeviceStatus = { kind: 'unregistered', codes: !argv.includes('--no-pairing-codes') }
/** Until then the page is not told what this PC is, and shows nothing. */
let opened: Promise<void> = Promise.resolve()
let writer: WriterProcess | null = null
const lan = openLanSide(desktop, argv, (message, end) => writer?.post(message, end))
let window: DesktopWindow | null = null
let updates: Updates | null = null
let failing = false
const quitOrder = openQuitOrder({
  desktop,
  writer: () => writer,
  updates: () => updates,
  stopLan: lan.stop,
  backupDir: path.join(desktop.paths.userData, 'update-backups'),
  sessionEnds,
})
/** While it ends, nothing that ends with it is a failure. */
const ending = () => failing || quitOrder.quitting()

/** Says why the program can't go on, and ends it. Nothing that waits for this goes on either. */
const fail = async (message: string): Promise<never> => {
  if (ending()) return new Promise(() => {})
  failing = true
  const title = t('startup.title')
  if (hidden) console.error(`${title}: ${message}`)
  else await desktop.errorBox(title, message)
  return desktop.exit(1)
}

desktop.onQuit(() => (failing ? 'hold' : quitOrder.quit()))

const start = async (): Promise<void> => {
  if (desktop.packaged) refuseWatchedLaunch([...process.execArgv, ...desktop.args], process.env)
  if (!(await desktop.becomeOnlyCopy(comeForward))) desktop.exit(0)
  cloudUrlFrom(flags) // a wrong address is told now, not when somebody registers this PC
  if (desktop.sealer.available() === 'none') return fail(t('startup.noDpapi'))
  if (desktop.packaged) logUpdateConfig(desktop.paths.resources)
  const secrets = findDevice()
  // The browser takes as long to start as the writer to open the records, so both begin now.
  if (secrets) opened = openDevice(secrets)
  // A failing disk stops both, and the writer, which reports by itself, knows more of why.
  for (const part of await Promise.allSettled([opened, openCounterWindow()])) {
    if (part.status === 'rejected') throw part.reason
  }
}

/** None on a PC that is not set up, or not to its end. A run on made-up data makes its own. */
const findDevice = (): DeviceSecrets | null => {
  const file = path.join(desktop.paths.userData, 'device.sealed')
  const sealed = readSealedDevice(file, desktop.sealer)
  if (sealed && 'device' in sealed) return sealed.device
  return demoMode === 'none' ? null : loadOrCreateDeviceSecrets(file, desktop.sealer)
}

/** Resolves once the writer has opened the records. */
const openDevice = async (secrets: DeviceSecrets): Promise<void> => {
  const { userData } = desktop.paths
  const { identity, registered } = secrets
  const open = {
    type: 'open',
    file: path.join(userData, 'pharmacy.db'),
    secrets,
    seedDemo: registered ? 'none' : demoMode,
    hardwareFile: path.join(userData, 'hardware.json'),
    chainMarkFile: chainMarkFile(desktop, identity.id),
    ownerVerified: false,
    lanKeys: registered ? lan.heldKeys() : null,
    lanSync: lan.sync,
  } as const
  writer = startWriter(desktop, open, {
    firstSetupDone: () => {
      if (status.kind === 'ready') status = { ...status, ownerToSetUp: null }
    },
    updateNow: quitOrder.updateNow,
    closedForUpdate: quitOrder.closedForUpdate,
    exited: code => {
      if (!quitOrder.writerExited()) void fail(t('startup.writerStopped', { code }))
    },
  })
  const answer = await writer.firstAnswer
  if (answer.type === 'failed') return fail(t('startup.noDatabase', { reason: answer.message }))
  const owner = answer.firstSetup === 'ownerPin' ? registered?.setup?.owner : undefined
  status = {
    kind: 'ready',
    registered: registered !== undefined,
    ownerToSetUp: owner ? { name: owner.name, signInFirst: true } : null,
  }
  if (ending()) return
  if (registered) lan.start(secrets)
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

const openCounterWindow = async (): Promise<void> => {
  window = await desktop.openWindow({
    title: t('app.name'),
    opening: t('startup.opening'),
    icon: path.join(import.meta.dirname, 'icon.png'),
    background: '#f4f5f2',
    page: path.join(appFolder, 'dist/page'),
    bridge: pageBridge,
    calls: { [DEVICE_SETUP]: answerSetup },
    hidden: hidden ? HIDDEN_PAGE : undefined,
    debugPort: argv.includes('--debug-port'),
    onLoad: loaded => {
      quitOrder.pageLoaded()
      if (!writer) return
      const [writerEnd, pageEnd] = desktop.channel()
      writer.post({ type: 'connect' }, writerEnd)
      loaded.givePort(WRITER_PORT, pageEnd)
    },
  })
}

/** Only the program's own page gets here: the shell gives no other the bridge. */
const answerSetup = async (call: unknown): Promise<DeviceAnswer | LanAnswer> => {
  const kind = typeof call === 'object' && call !== null && 'kind' in call ? call.kind : null
  if (kind === 'lanListening' || kind === 'lanFirewall' || kind === 'allowLanFirewall') return lan.answer({ kind })
  await opened
  return kind === 'status' ? { ok: true, status } : { ok: false, failure: { code: 'refused' } }
}

/** Another start of the program, while this one runs, only brings its window forward. */
const comeForward = () => {
  window?.focus().catch(error => console.error("main: the window couldn't come forward", error))
}

start().catch(error => fail(t('startup.failed', { reason: String(error) })))
