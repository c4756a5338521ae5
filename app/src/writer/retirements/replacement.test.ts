import { generateKeyPairSync } from 'node:crypto'
import { type AskReplace, SetupError } from '@corvessa/cloud'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openReplacement, type Replacement, type ReplacementDeps } from './replacement.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  replacement.close()
  vi.useRealTimers()
})

let replacement: Replacement
const { privateKey } = generateKeyPairSync('ed25519')
const secrets: ReplacementDeps['secrets'] = {
  identity: { id: 'new', businessId: 'b', pharmacyId: 'p', receiptPrefix: 'AB' },
  databaseKey: '',
  signingKey: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
  registered: {
    cloudUrl: '',
    setup: null,
    replacing: { deviceId: 'old', receiptPrefix: 'AA', name: 'Front' },
  },
}
const draining = { state: 'draining', reachable: true, lastSeenAt: 1 }

/** The cloud's answers, one for each question. After the last one it is out of reach. */
const replacing = (...answers: object[]) => {
  const asked: Omit<AskReplace, 'proof'>[] = []
  const retired = new Set<string>()
  replacement = openReplacement({
    secrets,
    cloud: {
      challenge: async () => 'c'.repeat(43),
      replace: async ({ proof: _, ...question }) => {
        asked.push(question)
        const answer = answers.shift()
        if (!answer) throw new SetupError({ code: 'offline' })
        return answer
      },
    },
    isRetired: async deviceId => retired.has(deviceId),
    heard: async statement => {
      if (statement === 'genuine') retired.add('old')
    },
    onLan: deviceId => deviceId === 'old',
  })
  return asked
}
const nextQuestion = () => vi.advanceTimersByTimeAsync(15_000)

test('the old PC is asked after every 15 seconds, through an outage too, until the cloud has nothing to wait for', async () => {
  const asked = replacing(draining)
  const view = { prefix: 'AA', name: 'Front', state: 'draining', reachable: false, retireAsked: false }
  expect(await replacement.view()).toEqual(view)
  await vi.advanceTimersByTimeAsync(0)
  expect(await replacement.view()).toEqual({ ...view, reachable: true })
  await nextQuestion()
  expect(await replacement.view()).toMatchObject({ state: 'offline' })
  expect(asked).toEqual(Array(2).fill({ retireNow: false, onLan: true }))
  replacement.close()

  const again = replacing({ ...draining, reachable: false }, { state: 'none' })
  await vi.advanceTimersByTimeAsync(0)
  expect(await replacement.view()).toEqual(view)
  await nextQuestion()
  expect(await replacement.view()).toBe(null)
  await nextQuestion()
  expect(again).toHaveLength(2)

  const closed = replacing(draining)
  replacement.close()
  await nextQuestion()
  expect(closed).toEqual([])
})

test('who does not want to wait has the cloud told so until the retirement has proved itself', async () => {
  const asked = replacing(
    draining,
    { state: 'retired', retirement: 'forged' },
    { state: 'retired', retirement: 'genuine' },
  )
  await vi.advanceTimersByTimeAsync(0)
  expect(await replacement.retireNow()).toMatchObject({ state: 'draining', retireAsked: true })
  await nextQuestion()
  expect(await replacement.view()).toBe(null)
  await nextQuestion()
  expect(asked.map(({ retireNow }) => retireNow)).toEqual([false, true, true])
})
