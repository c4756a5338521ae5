import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { leaveEarlierPc, makeRoomFor } from './earlier-pc.ts'

/** How many more files can be moved or deleted before the program is killed. */
let stepsLeft = Number.POSITIVE_INFINITY
vi.mock('node:fs', async original => {
  const fs = await original<typeof import('node:fs')>()
  const step = () => {
    if (stepsLeft-- <= 0) throw new Error('killed')
  }
  const renameSync: typeof fs.renameSync = (...names) => {
    step()
    fs.renameSync(...names)
  }
  const rmSync: typeof fs.rmSync = (...file) => {
    step()
    fs.rmSync(...file)
  }
  return { ...fs, renameSync, rmSync }
})

let folder: string
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'afresh-'))
})
afterEach(() => {
  stepsLeft = Number.POSITIVE_INFINITY
  rmSync(folder, { recursive: true })
})

const at = (name: string) => path.join(folder, name)
const put = (files: Record<string, string>) => {
  for (const [name, text] of Object.entries(files)) writeFileSync(at(name), text)
}
const stands = () => Object.fromEntries(readdirSync(folder).map(name => [name, readFileSync(at(name), 'utf8')]))

/** What the runs of the program do until this computer, once the PC, is the next one. */
const setUpAfresh = (pc: string, pharmacyId: string, next: string, nextPharmacyId: string) => {
  const device = at('device.sealed')
  if (existsSync(device) && readFileSync(device, 'utf8') === pc) {
    leaveEarlierPc(device, { id: pc, businessId: 'b', pharmacyId, receiptPrefix: 'AA' }, 'withRecords')
  }
  makeRoomFor(nextPharmacyId, device)
  put({ 'device.sealed': next })
}
const killedAfter = (steps: number, ...pcs: Parameters<typeof setUpAfresh>) => {
  stepsLeft = steps
  try {
    setUpAfresh(...pcs)
  } catch {}
  stepsLeft = Number.POSITIVE_INFINITY
}

const records = {
  'pharmacy.db': 'p1',
  'pharmacy.db-wal': 'p1, newest',
  'pharmacy.db-journal': 'p1, before',
  'drafts.json': 'p1, typed',
}

test('a PC set up afresh finds its pharmacy’s records or makes room for another’s, whenever the program is killed', () => {
  const ofComputer = { 'hardware.json': 'printer' }
  for (let steps = 0; steps < 12; steps++) {
    put({ ...records, ...ofComputer, 'device.sealed': 'first' })
    killedAfter(steps, 'first', 'p1', 'second', 'p1')
    setUpAfresh('first', 'p1', 'second', 'p1')
    expect(stands()).toMatchObject({
      ...records,
      ...ofComputer,
      'device.sealed': 'second',
      'device-AA.sealed': 'first',
    })

    killedAfter(steps, 'second', 'p1', 'third', 'p2')
    setUpAfresh('second', 'p1', 'third', 'p2')
    expect(stands()).toEqual({
      ...ofComputer,
      'device.sealed': 'third',
      'device-AA.sealed': 'first',
      'device-AA-2.sealed': 'second',
      'pharmacy-AA-2.db': 'p1',
      'pharmacy-AA-2.db-wal': 'p1, newest',
      'pharmacy-AA-2.db-journal': 'p1, before',
      'drafts-AA-2.json': 'p1, typed',
    })
    rmSync(folder, { recursive: true })
    mkdirSync(folder)
  }
})

test('records that were half put away for another pharmacy are never met in part by a PC of their own', () => {
  for (let steps = 0; steps < 12; steps++) {
    put({ ...records, 'device.sealed': 'first' })
    killedAfter(steps, 'first', 'p1', 'second', 'p2')
    setUpAfresh('first', 'p1', 'second', 'p1')
    const here = Object.keys(stands()).filter(name => name in records)
    expect([0, 4]).toContain(here.length)
    rmSync(folder, { recursive: true })
    mkdirSync(folder)
  }
})

test('no PC goes on with an older copy of its pharmacy’s records', () => {
  put({ 'device.sealed': 'first', 'pharmacy.db': 'p1, older' })
  const identity = { id: 'first', businessId: 'b', pharmacyId: 'p1', receiptPrefix: 'AA' }
  leaveEarlierPc(at('device.sealed'), identity, 'withoutRecords')
  makeRoomFor('p1', at('device.sealed'))
  expect(stands()).toEqual({ 'device-AA.sealed': 'first', 'pharmacy-AA.db': 'p1, older' })
})

test('while it can’t be read whose the records are, no other pharmacy’s key comes to them', () => {
  put({ 'pharmacy.db': 'p1' })
  mkdirSync(at('records-left.json'))
  expect(() => makeRoomFor('p2', at('device.sealed'))).toThrow('EISDIR')
})

test('letters that the cloud gave lead to no other folder', () => {
  put({ 'device.sealed': 'first' })
  const identity = { id: 'first', businessId: 'b', pharmacyId: 'p1', receiptPrefix: '/../../A' }
  leaveEarlierPc(at('device.sealed'), identity, 'withRecords')
  expect(stands()).toMatchObject({ 'device-A.sealed': 'first' })
})
