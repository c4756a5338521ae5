/**
 * The page in a plain browser, with the test in place of the writer and the main process: for what the running program
 * can't be brought to, such as an answer that does not come yet.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import {
  builtPage,
  type DeviceAnswer,
  type DeviceCall,
  type DeviceStatus,
  type LanAnswer,
  type LanCall,
  NOT_REGISTERED,
  type RequestKind,
  type WriterRequest,
  type WriterResult,
} from '@corvessa/app/testing'
import { DomainError } from '@corvessa/domain-core'
import { PERMISSIONS } from '@corvessa/domain-core/rules'
import { findBrowser } from '@corvessa/shell'
import { type Browser, chromium, type Page } from 'playwright-core'

const ADDRESS = 'https://corvessa.invalid'
const TYPES: Record<string, string> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.svg': 'image/svg+xml',
}

export const openBrowser = (): Promise<Browser> =>
  chromium.launch({ executablePath: findBrowser() ?? '', args: ['--no-sandbox'] })

/** Shows files as if they lay on a server of their own. */
export const showPage = async (browser: Browser, read: (file: string) => Promise<string | Buffer>): Promise<Page> => {
  const page = await browser.newPage({ viewport: { width: 1366, height: 696 }, reducedMotion: 'reduce' })
  page.setDefaultTimeout(120_000)
  await page.route(`${ADDRESS}/**`, async route => {
    const file = new URL(route.request().url()).pathname.slice(1)
    await route.fulfill({ body: await read(file), contentType: TYPES[path.extname(file)] ?? 'font/woff2' })
  })
  return page
}

/** What the writer says of its background work while there is nothing to say. */
const QUIET: { [Kind in RequestKind]?: WriterResult<Kind> } = {
  ownChain: { state: 'ok' },
  ownRetirement: null,
  backup: { ...NOT_REGISTERED, registered: true, backedUpAt: Date.now(), checkedAt: Date.now() },
  replacing: null,
  arriving: null,
  update: { state: 'none' },
  heldEntries: { count: 0 },
  recovery: { state: 'idle' },
}

export interface StandIns {
  status: DeviceStatus | Promise<DeviceStatus>
  /** What the writer answers, at once or later. Undefined is left to `QUIET`. */
  answer: (request: WriterRequest) => unknown
  /** What the main process answers to a step of setting this PC up. */
  setUp?: (call: DeviceCall) => DeviceAnswer | Promise<DeviceAnswer>
  /** Whether the firewall keeps this PC from the others. */
  notReaching?: () => boolean
  /** What Windows' firewall says, and does when it is asked to let the program in. */
  firewall?: (asked: 'lanFirewall' | 'allowLanFirewall') => LanAnswer | Promise<LanAnswer>
}

const firewallQuiet = (): LanAnswer => ({ ok: true, status: { kind: 'lanFirewall' }, firewall: 'allowed' })

export const openCounterPage = async (
  browser: Browser,
  { status, answer, setUp, notReaching = () => false, firewall = firewallQuiet }: StandIns,
): Promise<Page> => {
  const page = await showPage(browser, file => readFile(path.join(builtPage, file)))
  await page.exposeFunction('askTest', async (request: WriterRequest) => {
    try {
      const result = await answer(request)
      return { ok: true, result: result === undefined ? QUIET[request.kind] : result }
    } catch (error) {
      const code = error instanceof DomainError ? error.code : 'internal'
      return { ok: false, error: { code, message: String(error) } }
    }
  })
  await page.exposeFunction('askMain', async (call: DeviceCall | LanCall) => {
    if (call.kind === 'lanListening') return { ok: true, status: call, notReaching: notReaching() }
    if (call.kind === 'lanFirewall' || call.kind === 'allowLanFirewall') return firewall(call.kind)
    return call.kind !== 'status' && setUp ? setUp(call) : { ok: true, status: await status }
  })
  await page.addInitScript(`
    globalThis.corvessaWriter = { call: request => askTest(request) }
    globalThis.corvessaDevice = { call: call => askMain(call) }
  `)
  await page.goto(`${ADDRESS}/index.html`)
  return page
}

export const ready: DeviceStatus = { kind: 'ready', registered: true, ownerToSetUp: null }

/** An Owner, as the session query answers. */
export const owner = {
  staffMemberId: 'ama',
  name: 'Ama Mensah',
  owner: true,
  roleNames: [],
  permissions: PERMISSIONS,
  readsDispensing: true,
  mustChangePin: false,
}

/** What the request asks, by the name of its command or query where it has one. */
export const nameOf = (request: WriterRequest): string => {
  if (request.kind === 'query' && 'type' in request.query) return String(request.query.type)
  if (request.kind === 'execute' && 'type' in request.command) return String(request.command.type)
  return request.kind
}

export const pageAddress = (file: string): string => `${ADDRESS}/${file}`
