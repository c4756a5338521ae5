/** LAN processes on the PCs of a shop, each with a writer played by the test. */
import { type ChildProcess, spawn } from 'node:child_process'
import path from 'node:path'
import { canHaveSwitch, openSwitch, type PcOnSwitch } from '@corvessa/testing/lan-switch'
import { afterEach, expect, test } from 'vitest'
import type { FromLan, ToLan } from '../src/shared/lan-messages.ts'
import type { LanToWriter, WriterToLan } from '../src/shared/lan-port.ts'
import { NO_PROVEN } from '../src/shared/lan-proven.ts'
import { deviceKeys, secrets, signerFor } from './lan-pcs.ts'

const closing: (() => unknown)[] = []
afterEach(async () => {
  for (const close of closing.splice(0).reverse()) await close()
})

const startLanProcess = ({ on }: PcOnSwitch, deviceId: string) => {
  const file = path.join(import.meta.dirname, '../src/lan/lan.ts')
  const [command, ...args] = on
  const lan: ChildProcess = spawn(command, [...args, process.execPath, file], {
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
    serialization: 'advanced',
  })
  const ended = new Promise(resolve => lan.once('exit', resolve))
  closing.push(() => {
    lan.kill('SIGKILL')
    return ended
  })
  const heard: LanToWriter[] = []
  const toMain: FromLan[] = []
  const say = (message: WriterToLan) => lan.send({ kind: 'port', port: 2, text: JSON.stringify(message) })
  lan.on('message', (received: { kind: 'main'; message: FromLan } | { kind: 'port'; text: string }) => {
    if (received.kind === 'main') return void toMain.push(received.message)
    const message: LanToWriter = JSON.parse(received.text)
    if (message.t === 'sign') say({ t: 'signed', id: message.id, signature: signerFor(deviceId).sign(message.text) })
    else heard.push(message)
  })
  const open: ToLan = {
    type: 'open',
    deviceId,
    pharmacyId: 'p',
    secrets,
    discovery: { kind: 'mdns' },
    proven: NO_PROVEN,
    publicKey: '',
    keys: { version: 1, keys: deviceKeys },
    listening: true,
    decided: true,
  }
  lan.send({ kind: 'main', message: open, port: 2 })
  const hears = (t: LanToWriter['t'], times = 1) =>
    expect.poll(() => heard.filter(message => message.t === t).length).toBe(times)
  return { say, heard, toMain, hears }
}

test.skipIf(!canHaveSwitch())(
  'PCs on one switch find each other, notice a pulled cable, and find each other again',
  async () => {
    const shop = openSwitch()
    closing.push(() => shop.close())
    const [atA, atB] = [shop.addPc(), shop.addPc()]
    const a = startLanProcess(atA, 'a')
    const b = startLanProcess(atB, 'b')
    await Promise.all([a.hears('found'), b.hears('found')])
    b.say({ t: 'dial', dial: 1, node: 'a' })
    await Promise.all([a.hears('open'), b.hears('open')])
    expect(a.toMain).toContainEqual({
      type: 'proven',
      proven: { hosts: [atB.address], dials: [{ node: 'b', address: `ws://${atB.address}:47470` }] },
    })

    atB.unplug()
    await Promise.all([a.hears('closed'), b.hears('closed')]) // though neither had anything to say
    atB.plug()
    atB.resetAdapter()
    const c = startLanProcess(shop.addPc(), 'c')
    await Promise.all([a.hears('found', 2), b.hears('found', 2), c.hears('found', 2)])
    b.say({ t: 'dial', dial: 2, node: 'a' })
    await a.hears('open', 2)
  },
)
