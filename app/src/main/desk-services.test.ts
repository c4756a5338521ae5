import { expect, test, vi } from 'vitest'
import type { ToWriter } from '../shared/writer-messages.ts'
import { openDeskServices } from './desk-services.ts'

const refusal = 'Only a WhatsApp link opens from the counter.'

test.each([
  ['https://wa.me/233241234567?text=Order%201', null],
  ['https://wa.me/?text=', null],
  ['https://wa.me/233x?text=a', refusal],
  ['https://wa.me/233?text=a b', refusal],
  ['https://wa.me/233?text=a\nb', refusal],
  ['https://wa.me.example/233?text=a', refusal],
  ['http://wa.me/233?text=a', refusal],
  ['https://example.com/?to=https://wa.me/233?text=a', refusal],
])('a link to %j: %s', async (url, error) => {
  const opened: string[] = []
  const answers: ToWriter[] = []
  const services = openDeskServices(
    {
      openLink: async link => void opened.push(link),
      copyText: async () => {},
      printPage: async () => 7,
      askForFile: async () => null,
    },
    answer => answers.push(answer),
  )
  await services.share({ type: 'share', id: 3, via: 'link', url })
  expect(answers).toEqual([{ type: 'shared', id: 3, error }])
  expect(opened).toEqual(error === null ? [url] : [])
})

test('what the desktop fails at is answered with its reason, each under its own number', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue()
  const answers: ToWriter[] = []
  const fail = (reason: string) => async () => {
    throw new Error(reason)
  }
  const services = openDeskServices(
    { openLink: fail('no'), copyText: fail('no clipboard'), printPage: fail('no printer X'), askForFile: fail('no') },
    answer => answers.push(answer),
  )
  await services.printPage({ type: 'printPage', id: 1, printer: 'X', html: '<p>' })
  await services.share({ type: 'share', id: 1, via: 'copy', text: 'a' })
  await services.pickFile({ type: 'pickFile', id: 1, mode: 'open', name: '', file: 'disk' })
  expect(answers).toEqual([
    { type: 'pagePrinted', id: 1, error: 'no printer X', job: null },
    { type: 'shared', id: 1, error: 'no clipboard' },
    { type: 'filePicked', id: 1, path: null },
  ])
  expect(log).toHaveBeenCalledWith('main: the file dialog failed', new Error('no'))
  log.mockRestore()
})
