import { globSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { hasMessage } from './index.ts'

/** The refusals without a text of their own. People read "That couldn't be saved", or what their screen says by itself. */
const WITHOUT_TEXT = [
  // The records came from elsewhere, and nobody waits for an answer.
  ...['brokenChain', 'entryConflict', 'invalidCatalogue', 'malformedEntry', 'wrongEntryId', 'wrongPharmacy'],
  // No screen causes these, since it asks for what is needed first.
  ...['catalogueProductLocked', 'invalidDelivery', 'invalidFormId', 'invalidPcName', 'invalidProduct'],
  ...['notRetired', 'refused', 'unknownPc', 'unknownQuery', 'unsupportedPaymentMethod'],
  // The till's steps have one sentence for them all.
  ...['invalidMomoReference', 'momoReferenceAlreadyGiven', 'notMomoPayment', 'unknownPayment'],
  // The program says these at its start, or a strip does.
  ...['databaseTooOld', 'olderCopy'],
]

test('each refusal has a text, but for those that nobody has to read', () => {
  const root = path.join(import.meta.dirname, '../../../..')
  const sources = globSync(['domain-core/src/**/*.ts', 'app/src/writer/**/*.ts'], { cwd: root })
  const codes = sources
    .filter(file => !file.endsWith('.test.ts'))
    .flatMap(file => [...readFileSync(path.join(root, file), 'utf8').matchAll(/(?:refuse|DomainError)\(\s*'(\w+)'/g)])
    .map(([, code]) => code ?? '')
  expect([...new Set(codes)].filter(code => !hasMessage(`error.${code}`)).toSorted()).toEqual(WITHOUT_TEXT.toSorted())
})
