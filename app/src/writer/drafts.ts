/**
 * Work in progress on two screens, kept so that nothing typed is lost when the person leaves them. A draft is this PC's own and
 * belongs to the person who made it. Nobody else is shown it: it is removed when another person asks for theirs. It is no
 * entry, and nothing of it reaches the log.
 */
import { readFileSync, renameSync, writeFileSync } from 'node:fs'
import { DRAFT_KINDS, type DraftKind, type DraftRequest } from '../shared/drafts.ts'

/** In UTF-16 units of the body's JSON text. */
const DRAFT_MAX_BYTES = 512_000

interface HeldDraft {
  staffMemberId: string
  body: unknown
}

type HeldDrafts = { [Kind in DraftKind]?: HeldDraft }

export const openDrafts = (file: string | null, signedIn: () => Promise<{ staffMemberId: string } | null>) => {
  let held = load(file)

  const store = (kind: DraftKind, draft: HeldDraft | undefined) => {
    held = { ...held, [kind]: draft }
    if (file === null) return
    writeFileSync(`${file}.new`, JSON.stringify(held), { flush: true })
    renameSync(`${file}.new`, file)
  }

  const read = (kind: DraftKind, staffMemberId: string): unknown => {
    const draft = held[kind]
    if (!draft) return null
    if (draft.staffMemberId === staffMemberId) return draft.body
    try {
      store(kind, undefined)
    } catch {
      // The draft is gone from memory, and goes from the file with the next change.
    }
    return null
  }

  return {
    handle: async (request: DraftRequest): Promise<unknown> => {
      const kind = DRAFT_KINDS.find(one => one === request.draft)
      if (!kind) throw new Error('Not a draft this PC keeps.')
      const person = await signedIn()
      if (!person) return null
      const { staffMemberId } = person
      if (request.type === 'read') return read(kind, staffMemberId)
      if (request.type === 'keep') {
        const body = request.body ?? null
        const fits = JSON.stringify(body).length <= DRAFT_MAX_BYTES
        store(kind, fits ? { staffMemberId, body } : undefined)
      }
      if (request.type === 'clear' && held[kind]?.staffMemberId === staffMemberId) store(kind, undefined)
      return null
    },
  }
}

/** Reads the drafts from the file. One that can't be read is left out, and goes from the file with the next change. */
const load = (file: string | null): HeldDrafts => {
  const held: HeldDrafts = {}
  if (file === null) return held
  try {
    const stored: Partial<Record<string, unknown>> = JSON.parse(readFileSync(file, 'utf8'))
    for (const kind of DRAFT_KINDS) {
      const draft = stored[kind]
      if (isHeldDraft(draft)) held[kind] = { staffMemberId: draft.staffMemberId, body: draft.body }
    }
  } catch {
    return {}
  }
  return held
}

const isHeldDraft = (value: unknown): value is HeldDraft =>
  typeof value === 'object' &&
  value !== null &&
  'staffMemberId' in value &&
  typeof value.staffMemberId === 'string' &&
  'body' in value
