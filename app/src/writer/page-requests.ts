/**
 * Answers each request of the page exactly once. A refusal carries its code and a sentence, a fault of the program no details.
 * No request waits for another.
 */

import { type Core, DomainError, isDamaged } from '@corvessa/domain-core'
import { isRecord } from '@corvessa/domain-core/signed'
import type { NumberedAnswer, PcList, RequestKind, RequestOf, WriterResult } from '../shared/writer-requests.ts'
import type { Backups } from './backups/backups.ts'
import type { openDrafts } from './drafts.ts'
import type { openExports } from './exports/exports.ts'
import type { openFirstSetup } from './first-setup.ts'
import type { openHardware } from './hardware/hardware.ts'
import type { openOpeningImport } from './opening-import/opening-import.ts'
import type { OwnChain } from './own-chain/own-chain.ts'
import type { OwnRetirementKeeper } from './retirements/own-retirement.ts'
import type { Retirements } from './retirements/retirements.ts'
import type { PharmacySync } from './sync/pharmacy-sync.ts'
import type { Updates } from './update/updates.ts'
import { requireManager } from './who-may.ts'

export interface PageRequestsDeps {
  core: Core
  drafts: ReturnType<typeof openDrafts>
  hardware: ReturnType<typeof openHardware>
  firstSetup: Awaited<ReturnType<typeof openFirstSetup>>
  pcList(): Promise<PcList>
  /** Null on a PC that was set up without the cloud: no other PC has its records, so its own are always all there are. */
  ownChain: OwnChain | null
  ownRetirement: OwnRetirementKeeper
  /** Null on such a PC too: nobody retires it, and it knows no other. */
  retirements: Retirements | null
  sync: PharmacySync | null
  backups: Backups
  exports: ReturnType<typeof openExports>
  openingImport: ReturnType<typeof openOpeningImport>
  updates: Updates
  reachCloud(): Promise<{ reached: boolean }>
  /** The corrected time. */
  now(): number
  /** Called with the error of a request that the program couldn't answer, and without which people sell nothing. */
  cannotSell(error: unknown): void
}

/** Whoever can't do one of these sells nothing. Some people can't before they have closed the till of others. */
const NEEDED_TO_SELL: ReadonlySet<unknown> = new Set([
  'session',
  'staff',
  'signIn',
  'tillSession',
  'openTillSession',
  'closeTillSession',
  'saleStart',
  'recordSale',
])

/** A kind without a function here is refused as one that the writer doesn't understand. */
export type Operations = { [Kind in RequestKind]?: (request: RequestOf<Kind>) => Promise<WriterResult<Kind>> }

export const openPageRequests = (deps: PageRequestsDeps) => {
  const {
    core,
    drafts,
    hardware,
    firstSetup,
    pcList,
    ownChain,
    ownRetirement,
    retirements,
    sync,
    backups,
    exports,
    openingImport,
    updates,
    reachCloud,
    now,
  } = deps

  /** The core checks all that the page sends. What it can't know of this PC is checked before. */
  const execute = async (command: object): Promise<unknown> => {
    if (isOfType(command, 'setUpFirstOwner')) return firstSetup.setUpFirstOwner(command as never)
    if (isOfType(command, 'namePc')) {
      const { pcs } = await pcList()
      if (!pcs.some(pc => 'deviceId' in command && pc.deviceId === command.deviceId)) {
        throw new DomainError('unknownPc', "That PC isn't one in use here.")
      }
    }
    return core.execute(command as never)
  }

  const query = async (question: object): Promise<unknown> => {
    // The core answers this query to anybody, with the hashes of all PINs: only the writer itself may ask it.
    if (isOfType(question, 'entries')) throw new DomainError('unknownQuery', 'There is no query "entries".')
    return core.query(question as never)
  }

  const operations: Operations = {
    execute: ({ command }) => execute(command),
    query: request => query(request.query),
    hardware: ({ request }) => hardware.handle(request),
    draft: ({ request }) => drafts.handle(request),
    pcs: pcList,
    saleStart: async () => {
      ownRetirement.check()
      await ownChain?.ready()
      ownRetirement.check() // the cloud may have told of it meanwhile
      ownChain?.check()
      return null
    },
    joining: async () => sync?.joining() ?? null,
    arriving: async () => (await sync?.arriving()) ?? null,
    ownChain: async () => {
      const view = (!ownRetirement.now() && ownChain?.view()) || { state: 'ok' }
      return view.state === 'behind' ? { ...view, contact: (sync?.connectedPeers().length ?? 0) > 0 } : view
    },
    ownChainConnect: async () => (ownChain?.view().state === 'behind' ? reachCloud() : { reached: false }),
    ownRetirement: async () => ownRetirement.now(),
    replacing: async () => null,
    replaceNow: async () => null,
    reportPc: async () => {
      throw new DomainError('refused', 'refused')
    },
    ...retirements?.requests,
    ...backups.requests,
    ...exports.requests,
    ...openingImport.requests,
    ...updates.requests,
    backupConnect: async () => {
      await requireManager(core)
      return reachCloud()
    },
    heldEntries: async () => ({ count: sync?.tooLarge.length ?? 0 }),
    time: async () => ({ now: now() }),
  }
  const byKind = new Map<unknown, (request: never) => Promise<unknown>>(Object.entries(operations))

  return async (request: unknown): Promise<NumberedAnswer> => {
    const operation = byKind.get(isRecord(request) ? request.kind : undefined)
    if (!operation) return refusal(request, 'internal', "The writer doesn't understand this request.")
    try {
      return { ...numberOf(request), ok: true, result: (await operation(request as never)) ?? null }
    } catch (error) {
      if (error instanceof DomainError) return refusal(request, error.code, error.message)
      if (NEEDED_TO_SELL.has(whatItAsks(request))) deps.cannotSell(error)
      return fault(request, error)
    }
  }
}

export const refusal = (request: unknown, code: string, message: string): NumberedAnswer => ({
  ...numberOf(request),
  ok: false,
  error: { code, message },
})

/**
 * Logs what went wrong, and answers the page without details. Only damaged records have a code of their own, since trying again
 * is no use then.
 */
export const fault = (request: unknown, error: unknown): NumberedAnswer => {
  console.error('writer: request failed', error)
  if (isDamaged(error)) return refusal(request, 'databaseDamaged', "The pharmacy's records on this PC are damaged.")
  return refusal(request, 'internal', 'Something went wrong.')
}

const numberOf = (request: unknown): { id?: number } =>
  isRecord(request) && typeof request.id === 'number' ? { id: request.id } : {}

const whatItAsks = (request: unknown): unknown => {
  if (!isRecord(request)) return undefined
  const { kind, command, query } = request
  if (isRecord(command)) return command.type
  return isRecord(query) ? query.type : kind
}

const isOfType = (asked: unknown, type: string): boolean => isRecord(asked) && asked.type === type
