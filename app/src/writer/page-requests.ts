/**
 * What a page asks is answered exactly once, whatever becomes of it: a refusal with its code and sentence, a fault of ours
 * with a word that tells the page nothing of it. No request waits for another.
 */
import { type Core, DomainError } from '@corvessa/domain-core'
import type { NumberedAnswer, RequestKind, RequestOf, WriterResult } from '../shared/page-requests.ts'
import type { openDrafts } from './drafts.ts'
import { openPcList } from './pc-list.ts'

export interface PageRequestsDeps {
  core: Core
  drafts: ReturnType<typeof openDrafts>
  registered: boolean
  now(): number
}

export const openPageRequests = (deps: PageRequestsDeps) => {
  const { core, drafts } = deps
  const pcList = openPcList(deps)

  /** A kind that is not built yet is one that the writer does not understand. */
  const operations: { [Kind in RequestKind]?: (request: RequestOf<Kind>) => Promise<WriterResult<Kind>> } = {
    // The core itself checks what the page sends, the name of the command first.
    execute: ({ command }) => core.execute(command as never),
    query: ({ query }) => core.query(query as never),
    draft: ({ request }) => drafts.handle(request),
    pcs: pcList,
  }
  const byKind = new Map<unknown, (request: never) => Promise<unknown>>(Object.entries(operations))

  return async (request: unknown): Promise<NumberedAnswer> => {
    const { id, kind } = isRecord(request) ? request : {}
    const numbered = typeof id === 'number' ? { id } : {}
    const refused = (code: string, message: string) => ({ ...numbered, ok: false, error: { code, message } }) as const
    const operation = byKind.get(kind)
    if (!operation) return refused('internal', "The writer doesn't understand this request.")
    try {
      return { ...numbered, ok: true, result: (await operation(request as never)) ?? null }
    } catch (error) {
      if (error instanceof DomainError) return refused(error.code, error.message)
      console.error('writer: request failed', error)
      return refused('internal', 'Something went wrong.')
    }
  }
}

const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null
