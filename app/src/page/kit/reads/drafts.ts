/**
 * Half-filled forms are kept in the writer while they are typed, so that nothing is lost when the person leaves. A
 * draft counts as kept once the writer has said so: one that it could not take goes with the next change, or on leaving.
 */
import { useEffect, useRef } from 'react'
import type { DraftKind } from '../../../shared/drafts.ts'
import { writerClient } from '../clients/writer-client.ts'

const DRAFT_SAVE_MS = 400

/** After a failure nobody knows what the writer holds, so the next time whatever there is goes out. */
const NOT_KNOWN = Symbol()

/** The form as it is now and as the writer last got it; an empty form is null. Each new value counts as a change. */
export interface DraftMemory {
  latest: unknown
  sent: unknown
}

type SendDraft = typeof writerClient.draft

export const saveDraft = async (
  draft: DraftKind,
  memory: DraftMemory,
  send: SendDraft = writerClient.draft,
): Promise<void> => {
  const { latest } = memory
  if (latest === memory.sent) return
  memory.sent = latest
  try {
    await send(latest === null ? { type: 'clear', draft } : { type: 'keep', draft, body: latest })
  } catch {
    if (memory.sent === latest) memory.sent = NOT_KNOWN
  }
}

/** Keeps the form under the draft's name; what it gives clears the draft at once, when the form has been sent. */
export const useDraftAutosave = (draft: DraftKind, value: unknown, readBack: unknown): (() => void) => {
  const memory = useRef<DraftMemory>({ latest: readBack, sent: readBack })

  useEffect(() => {
    memory.current.latest = value
    const timer = setTimeout(() => void saveDraft(draft, memory.current), DRAFT_SAVE_MS)
    return () => clearTimeout(timer)
  }, [draft, value])

  const shown = useRef(false)
  useEffect(() => {
    const left = memory.current
    shown.current = true
    return () => {
      shown.current = false
      void saveDraft(draft, left)
    }
  }, [draft])

  return () => {
    // Who left while it was being sent comes back to it, and is told what became of it.
    if (!shown.current) return
    memory.current.latest = null
    void saveDraft(draft, memory.current)
  }
}

/** What a draft holds was written by an older build as often as not: each part is looked at before it is used. */
export const isPlainObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
