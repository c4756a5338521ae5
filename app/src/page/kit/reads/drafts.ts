/**
 * Keeps half-filled forms in the writer while they are typed, so that nothing is lost when the person leaves. A draft that
 * the writer failed to take is sent again with the next change, or on leaving.
 */
import { useEffect, useRef } from 'react'
import type { DraftKind } from '../../../shared/drafts.ts'
import { writerClient } from '../clients/writer-client.ts'

const DRAFT_SAVE_MS = 400

/** After a failure nobody knows what the writer holds: the form is sent again whatever it is. */
const NOT_KNOWN = Symbol()

/** The form as it is now, and as it was last sent; null for an empty one. Compared by identity. */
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

/**
 * Keeps the form `value` as a draft. `readBack` is the draft that the form began with. Answers a function that clears the
 * draft, for when the form has been recorded.
 */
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
    // A person who left the form while it was being sent finds it again, and is told there what became of it.
    if (!shown.current) return
    memory.current.latest = null
    void saveDraft(draft, memory.current)
  }
}

/** An older version of the program may have written the draft: each part is checked before it is used. */
export const isPlainObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
