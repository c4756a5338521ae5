import { PassThrough } from 'node:stream'
import { expect, test } from 'vitest'
import { openCdp } from './cdp.ts'

test('what the page writes to its console has any length, and main goes on', async () => {
  const fromBrowser = new PassThrough()
  const cdp = openCdp(new PassThrough(), fromBrowser)
  const heard = new Promise(resolve => cdp.on('Page.loadEventFired', resolve))
  const part = Buffer.alloc(2 ** 25, 'x')
  for (let sent = 0; sent < 2 ** 29; sent += part.length) fromBrowser.write(part)
  fromBrowser.write('\0{"method":"Page.loadEventFired","params":{"timestamp":1}}\0')
  expect(await heard).toEqual({ timestamp: 1 })
})
