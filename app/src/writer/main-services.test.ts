import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { FromWriter } from '../shared/writer-messages.ts'
import { openMainServices } from './main-services.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('each answer of main reaches who asked for it, in whatever order they come', async () => {
  const asked: FromWriter[] = []
  const services = openMainServices(message => asked.push(message))
  const work = Promise.allSettled([
    services.copyText('an order'),
    services.openLink('https://example.com/'),
    services.pickFile('open', '', 'disk'),
    services.printPage('Office', '<p>'),
  ])
  expect(asked).toEqual([
    { type: 'share', id: 1, via: 'copy', text: 'an order' },
    { type: 'share', id: 2, via: 'link', url: 'https://example.com/' },
    { type: 'pickFile', id: 1, mode: 'open', name: '', file: 'disk' },
    { type: 'printPage', id: 1, printer: 'Office', html: '<p>' },
  ])
  services.heard({ type: 'pagePrinted', id: 1, error: 'no paper', job: null })
  services.heard({ type: 'shared', id: 2, error: 'refused' })
  services.heard({ type: 'shared', id: 2, error: null })
  services.heard({ type: 'filePicked', id: 1, path: '/old/pharmacy.db' })
  services.heard({ type: 'shared', id: 1, error: null })
  expect(await work).toEqual([
    { status: 'fulfilled', value: undefined },
    { status: 'rejected', reason: new Error('refused') },
    { status: 'fulfilled', value: '/old/pharmacy.db' },
    { status: 'rejected', reason: new Error('no paper') },
  ])
})

test('a driver that says nothing for a minute has not printed', async () => {
  const services = openMainServices(() => {})
  const printed = services.printPage('Office', '<p>').catch(error => error)
  vi.advanceTimersByTime(60_000)
  services.heard({ type: 'pagePrinted', id: 1, error: null, job: 7 })
  expect(await printed).toMatchObject({ name: 'PrinterUnreachable', message: "The printer's driver didn't answer." })
})
