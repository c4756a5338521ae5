/** The counter's page on real records. What it is told of background work comes from the test. */
import { ghanaCountryPack } from '@corvessa/country-pack-ghana'
import { DomainError } from '@corvessa/domain-core'
import { openStaffedPcs, openTill, type StaffedPc, stockShelves } from '@corvessa/testing'
import { nameOf, openCounterPage } from '@corvessa/testing/counter-page'
import type { Browser } from 'playwright-core'
import type { DeviceAnswer, DeviceCall, FirewallAsked, LanFirewall } from '../src/shared/device-setup.ts'
import type { HardwareRequest } from '../src/shared/hardware.ts'
import type { RequestKind, WriterRequest, WriterResult } from '../src/shared/writer-requests.ts'
import { openDrafts } from '../src/writer/drafts.ts'
import { openExports } from '../src/writer/exports/exports.ts'
import { openOpeningImport } from '../src/writer/opening-import/opening-import.ts'
import { readWorkbook } from '../src/writer/opening-import/read-workbook.ts'

type Said = { [Kind in RequestKind]?: WriterResult<Kind> }

export const openToldPage = async (
  browser: Browser,
  {
    who = 'owner',
    goods = ['Paracetamol 500mg'],
    pc: staffed,
  }: {
    who?: 'owner' | 'seller'
    goods?: [string, ...string[]]
    /** With records of the test's own, and its till closed. */
    pc?: StaffedPc
  } = {},
) => {
  const pc = staffed ?? (await openStaffedPcs('ka'))[0]
  const [first] = await stockShelves(pc, goods)
  await openTill(pc)
  await pc.signIn(who)
  const told = {
    pc,
    goods: first,
    /** The writer's answers that the test gives. Other requests are answered by the records, or have nothing to tell. */
    says: {} as Said,
    /** The writer refuses everything with this code. */
    refuses: null as string | null,
    /** The command that is recorded next while its answer is lost. */
    loses: null as string | null,
    /** The queries that can't be answered now. */
    unread: new Set<string>(),
    notReaching: false,
    firewall: 'allowed' as LanFirewall,
    /** What comes of asking Windows to let the program in. */
    allows: 'added' as FirewallAsked,
    /** The printer and the drawer. There are none, unless the test plugs some in. */
    hardware: async (_: HardwareRequest): Promise<unknown> => ({ drawer: null, receipt: null }),
    /** Where the user saves a file; null when they choose no place. */
    saveTo: null as string | null,
    /** The workbook that they open. */
    opens: null as string | null,
    /** How long each answer of the records takes, in milliseconds. */
    takes: 0,
    setUp: (_: DeviceCall): DeviceAnswer => ({ ok: false, failure: { code: 'refused' } }),
    /** The kinds of all requests and calls. */
    asked: [] as string[],
  }
  const exports = openExports({ core: pc.core, countryPack: ghanaCountryPack, pickFile: async () => told.saveTo })
  const drafts = openDrafts(null, () => pc.core.query({ type: 'session' }))
  const openingImport = openOpeningImport({
    core: pc.core,
    ownRetirement: { check: () => {} },
    currency: ghanaCountryPack.currency.code,
    readWorkbook,
    copyLog: () => {},
    pickFile: async mode => (mode === 'open' ? told.opens : told.saveTo),
  })
  const answer = async (request: WriterRequest): Promise<unknown> => {
    told.asked.push(request.kind)
    if (told.refuses) throw new DomainError(told.refuses as RefusalCode, told.refuses)
    if (told.unread.has(nameOf(request))) throw new Error('The records are busy.')
    if (told.takes > 0) await new Promise(resolve => setTimeout(resolve, told.takes))
    if (request.kind === 'execute') {
      const answer = await pc.core.execute(request.command as never)
      if (nameOf(request) !== told.loses) return answer
      told.loses = null
      throw new Error('The writer went away.')
    }
    if (request.kind === 'query') return pc.core.query(request.query as never)
    if (request.kind === 'time') return { now: pc.clock.now }
    if (request.kind === 'hardware') return told.says.hardware ?? told.hardware(request.request)
    if (request.kind === 'draft') return told.says.draft ?? drafts.handle(request.request)
    if (request.kind === 'taxExport') return exports.requests.taxExport(request)
    if (request.kind === 'analyticsExport') return exports.requests.analyticsExport(request)
    if (request.kind === 'import' && !told.says.import) return openingImport.requests.import(request)
    return told.says[request.kind]
  }
  const page = await openCounterPage(browser, {
    status: { kind: 'ready', registered: true, ownerToSetUp: null },
    answer,
    setUp: call => {
      told.asked.push(call.kind)
      return told.setUp(call)
    },
    notReaching: () => {
      told.asked.push('lanListening')
      return told.notReaching
    },
    firewall: asked => {
      told.asked.push(asked)
      const says = { ok: true, status: { kind: 'lanFirewall' } } as const
      if (asked === 'lanFirewall') return { ...says, firewall: told.firewall }
      if (told.allows === 'added') told.firewall = 'allowed'
      return { ...says, firewall: told.firewall, asked: told.allows }
    },
  })
  /** With this clock `later` lets time pass, so that everything is asked for again. */
  await page.clock.install()
  await page.reload()
  return Object.assign(told, {
    page,
    later: (ms = 10_000) => page.clock.fastForward(ms),
    close: async () => {
      await page.close()
      await openingImport.close()
      await pc.close()
    },
  })
}
