/*
 * Takes `saveDraft` through an unchanged, a refused, a repeated and an emptied form, with one
 * `memory` carried from step to step.
 */
import { expect, test } from 'vitest'
import type { DraftRequest } from '../../../shared/drafts.ts'
import { saveDraft } from './drafts.ts'

test('a draft that the writer could not take goes again, and one that it has does not', async () => {
  const asked: DraftRequest[] = []
  let updating = false
  const send = async (request: DraftRequest) => {
    asked.push(request)
    if (updating) throw new Error('Corvessa is updating.')
  }
  const readBack = { lines: 1 }
  // The same object stands in both fields: forms are compared by identity, so an equal copy would
  // be sent at the first save.
  const memory = { latest: readBack as unknown, sent: readBack as unknown }
  const save = () => saveDraft('delivery', memory, send)

  await save()
  expect(asked).toEqual([])

  memory.latest = { lines: 2 }
  updating = true
  await save()
  updating = false
  await save()
  // Adds no request: the save before went through, so `sent` is still `latest`.
  await save()
  expect(asked.map(({ body }) => body)).toEqual([{ lines: 2 }, { lines: 2 }])

  memory.latest = null
  await save()
  expect(asked.at(-1)).toEqual({ type: 'clear', draft: 'delivery' })
})
