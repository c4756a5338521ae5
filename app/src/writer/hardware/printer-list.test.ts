import { expect, test } from 'vitest'
import type { PrintersQuestion } from '../../shared/hardware.ts'
import { listPrinters } from './printer-list.ts'

const installed = Object.entries({
  'HP LaserJet 580': 'WSD-1',
  'EPSON TM-T20III': 'USB001',
  'état civil': 'LPT1:',
  'Kitchen 58': 'IP_10.0.0.4',
  'Office jet': 'nul:',
}).map(([name, port]) => ({ name, port, isDefault: false, network: name === 'Office jet' }))

test.each<[PrintersQuestion, string[]]>([
  [{}, ['EPSON TM-T20III', 'Kitchen 58', 'état civil', 'HP LaserJet 580', 'Office jet']],
  [{ sort: 'name' }, ['EPSON TM-T20III', 'état civil', 'HP LaserJet 580', 'Kitchen 58', 'Office jet']],
  [{ filter: 'receipt' }, ['EPSON TM-T20III', 'Kitchen 58']],
  [{ filter: 'usb' }, ['EPSON TM-T20III']],
  [{ filter: 'network' }, ['Kitchen 58', 'HP LaserJet 580', 'Office jet']],
  [{ text: 'T20 tm' }, ['EPSON TM-T20III']],
  [{ limit: 0, after: '1' }, ['Kitchen 58']],
  [{ after: '9' }, []],
])('asked %j', (question, names) => {
  expect(listPrinters(installed, question).rows.map(({ name }) => name)).toEqual(names)
})

test('pages follow each other, and only the choices there are can be chosen', () => {
  expect(listPrinters(installed, { limit: 2, after: '2' })).toMatchObject({ next: '4', total: 5 })
  expect(listPrinters(installed, { limit: 500 })).toMatchObject({ next: null })
  expect(() => listPrinters(installed, { filter: 'laser' as 'all' })).toThrow('Not one of receipt, all, usb, network.')
})
