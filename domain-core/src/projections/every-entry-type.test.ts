import { compareRows, makePcKey, openPharmacyOfEverything, projectedRows, signedChain } from '@corvessa/testing'
import { expect, test } from 'vitest'
import { projectionRules } from './projection-rules.ts'
import { settingKinds } from './setting-kinds.ts'

/** Of the same form, so that most fields take it. */
const another = (value: unknown): unknown => {
  if (typeof value === 'string') return `${value} 2`
  if (typeof value === 'number') return value + 1
  if (typeof value === 'boolean') return !value
  return Array.isArray(value) ? value.toReversed() : value
}

test('whatever two PCs record apart, all PCs make the same of it in whatever order they hear of it', async () => {
  const { back, lost } = await openPharmacyOfEverything()
  const recorded = new Map((await back.core.query({ type: 'entries' })).map(entry => [entry.type, entry]))
  const types = [...projectionRules.types.keys()]
  expect([...recorded.keys()].sort(), 'what pharmacy-of-everything.ts records').toEqual(types.sort())

  // For each field of each entry type, one PC records what is known, and another one the same with another value there.
  const pairs = [...recorded.values()].flatMap(({ type, version, payload }) =>
    Object.entries(payload as object).map(([field, value]) => ({
      field: `${type}.${field}`,
      one: { type, version, payload },
      other: { type, version, payload: { ...(payload as object), [field]: another(value) } },
    })),
  )
  const ones = signedChain('one', makePcKey(), pairs.length, sequence => pairs[sequence - 1]!.one)
  const others = signedChain('other', makePcKey(), pairs.length, sequence => pairs[sequence - 1]!.other)
  for (const [at, { field }] of pairs.entries()) {
    for (const entry of [ones[at]!, others[at]!]) await back.core.log.receive([entry])
    for (const entry of [others[at]!, ones[at]!]) await lost.core.log.receive([entry])
    compareRows(
      `${field} heard in two orders, so "changes" may be missing: PCs`,
      await projectedRows(lost),
      await projectedRows(back),
    )
  }
})

test('whatever has settings that any PC may change has an entry type that names them in "settings"', () => {
  const named = new Set([...projectionRules.types.values()].flatMap(({ settings }) => settings?.kind ?? []))
  expect([...named].sort()).toEqual([...settingKinds.keys()].sort())
})
