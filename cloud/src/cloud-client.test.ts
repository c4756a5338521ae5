import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { CloudClient } from './cloud-client.ts'

interface Heard {
  asked: string
  headers: IncomingMessage['headers']
  body: string
}

const openCloud = async (answer: (response: ServerResponse) => void) => {
  const heard: Heard[] = []
  const server = createServer(async (request, response) => {
    heard.push({ asked: `${request.method} ${request.url}`, headers: request.headers, body: await text(request) })
    answer(response)
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const onTime = vi.fn()
  const onRetired = vi.fn()
  return { baseUrl, heard, onTime, onRetired, client: new CloudClient({ baseUrl, onTime, onRetired }) }
}

const json =
  (status: number, value: unknown, type = 'application/json; charset=utf-8') =>
  (response: ServerResponse) =>
    response.writeHead(status, { 'content-type': type }).end(JSON.stringify(value))

afterEach(() => vi.restoreAllMocks())

const time = { t: 1_700_000_000_000, kid: 'k1', sig: `${'A'.repeat(86)}==` }

test('an owner asks with their token, and an id stays one part of the path', async () => {
  const { client, baseUrl, heard } = await openCloud(json(200, { challenge: 'c', state: 'draining' }))
  await client.pharmacy('owner', 'a/b?c')
  await client.retirePc('owner', 'p', 'd', 'unused')
  await client.signOut('owner')
  await client.challenge()
  expect(heard.map(({ asked, headers, body }) => [asked, headers.authorization, body])).toEqual([
    ['GET /api/owner/pharmacies/a%2Fb%3Fc', 'Bearer owner', ''],
    ['POST /api/owner/pharmacies/p/devices/d/retire', 'Bearer owner', '{"reason":"unused","retireNow":false}'],
    ['POST /api/auth/sign-out', 'Bearer owner', '{}'],
    ['POST /api/devices/challenge', undefined, ''],
  ])
  for (const { headers } of heard)
    expect(headers).toMatchObject({ 'content-type': 'application/json', origin: baseUrl })
})

test.each<[status: number, answer: object, path: string, failure: object]>([
  [429, { error: 'invalidForm' }, '/api/signup', { code: 'tooManyRequests' }],
  [
    400,
    { error: 'invalidForm', problems: { town: 'required', area: 7 } },
    '/api/signup',
    { code: 'invalidForm', problems: { town: 'required' } },
  ],
  [422, { error: 'invalidForm' }, '/api/signup', { code: 'invalidForm', problems: {} }],
  [409, { error: 'emailTaken' }, '/api/signup', { code: 'emailTaken' }],
  [503, { error: 'clockAhead' }, '/api/signup', { code: 'clockAhead' }],
  [503, {}, '/api/signup', { code: 'internal' }],
  [409, { error: 'pharmacyLimit' }, '/api/signup', { code: 'pharmacyLimit' }],
  [404, { error: 'unknownCode' }, '/api/devices/pairing/status', { code: 'codeGone' }],
  [404, {}, '/api/devices/pairing/status', { code: 'internal' }],
  [409, { error: 'notReplaceable' }, '/api/devices/register', { code: 'notReplaceable' }],
  [409, { error: 'other' }, '/api/devices/register', { code: 'refused' }],
  [400, {}, '/api/auth/sign-in/email', { code: 'wrongPassword' }],
  [401, {}, '/api/owner/sign-in', { code: 'wrongPassword' }],
  [400, {}, '/api/signup', { code: 'internal' }],
  [401, {}, '/api/devices/keys', { code: 'refused' }],
  [410, { error: 'gone' }, '/api/devices/keys', { code: 'internal' }],
])('%i with %j at %s fails with %j', async (status, answer, path, failure) => {
  const { client, onTime, onRetired } = await openCloud(json(status, { ...answer, cloudTime: time }))
  await expect(client.call('POST', path)).rejects.toMatchObject({ name: 'SetupError', failure })
  expect(onTime).not.toHaveBeenCalled()
  expect(onRetired).not.toHaveBeenCalled()
})

test('the retirement of this PC is passed on before the call fails', async () => {
  const { client, onRetired } = await openCloud(json(410, { error: 'retired', retirement: { deviceId: 'd' } }))
  await expect(client.challenge()).rejects.toMatchObject({ failure: { code: 'retired' } })
  expect(onRetired).toHaveBeenCalledExactlyOnceWith({ deviceId: 'd' })
})

test("the cloud's time is told with when it was asked and when the answer began to come", async () => {
  const answer = { cloudTime: time }
  const { client, onTime } = await openCloud(async response => {
    response.writeHead(200, { 'content-type': 'application/json' }).flushHeaders()
    await wait(300)
    response.end(JSON.stringify(answer))
  })
  const before = Date.now()
  expect(await client.call('GET', '/api/time')).toEqual(answer)
  const [{ proof, sentAt, receivedAt }] = onTime.mock.lastCall ?? [{}]
  expect(proof).toBe(`k1.1700000000000.${time.sig}`)
  expect(sentAt).toBeGreaterThanOrEqual(before)
  expect(receivedAt).toBeGreaterThanOrEqual(sentAt)
  expect(Date.now() - receivedAt).toBeGreaterThan(200)
})

test.each([{ t: 0 }, { kid: 'k'.repeat(33) }, { sig: 'x' }])('a time with %j is passed over', async wrong => {
  const answer = { cloudTime: { ...time, ...wrong } }
  const { client, onTime } = await openCloud(json(200, answer))
  expect(await client.call('GET', '/api/time')).toEqual(answer)
  expect(onTime).not.toHaveBeenCalled()
})

test("a redirect doesn't carry the owner's password to another host", async () => {
  const other = await openCloud(json(200, { token: 'stolen' }))
  const { client } = await openCloud(response => response.writeHead(307, { location: `${other.baseUrl}/` }).end())
  await expect(client.signIn('ama@adom.com', 'kumasi2026')).rejects.toMatchObject({ failure: { code: 'internal' } })
  expect(other.heard).toEqual([])
})

const longest = (response: ServerResponse) =>
  response.writeHead(200, { 'content-type': 'application/json' }).end(`${' '.repeat(16_000_000)}{"token":"t"}`)

type Answer = (response: ServerResponse) => void

test.each<[string, Answer, string]>([
  ['never comes', () => {}, 'offline'],
  [
    'stops on its way',
    response => response.writeHead(200, { 'content-type': 'application/json' }).write('{'),
    'internal',
  ],
])('an answer that %s is given up after 20 seconds, in words', async (_, answer, code) => {
  const { timeout } = AbortSignal
  const givenUp = vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => timeout.call(AbortSignal, 2000))
  const { client } = await openCloud(answer)
  await expect(client.signIn('ama@adom.com', 'kumasi2026')).rejects.toMatchObject({ failure: { code } })
  expect(givenUp).toHaveBeenCalledWith(20_000)
})

test.each<[string, Answer, string]>([
  ['is cut off', response => response.destroy(), 'offline'],
  ['is longer than any answer', longest, 'internal'],
  ['is a web page', json(200, { token: 't' }, 'text/html'), 'internal'],
  ['is nothing', json(200, null), 'internal'],
  ['holds no token', json(200, { token: 7 }), 'internal'],
])('an answer that %s fails in words', async (_, answer, code) => {
  const { client } = await openCloud(answer)
  await expect(client.signIn('ama@adom.com', 'kumasi2026')).rejects.toMatchObject({ failure: { code } })
})
