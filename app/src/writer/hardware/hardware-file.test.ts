import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { checkSetup, DEFAULT_SETUP, fileStore } from './hardware-file.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'hardware-'))
const file = path.join(folder, 'hardware.json')
afterAll(() => rmSync(folder, { recursive: true, force: true }))

const network = { kind: 'network', host: '192.168.1.50', port: 9100 }
const windows = { kind: 'windows', name: 'Till', driver: false }
const setup = (printer: unknown, more: object = {}) => ({ printer, paper: '80mm', drawerPin: 2, ...more })

test.each<[unknown, string]>([
  [null, 'No setup given.'],
  [setup(null, { paper: '70mm' }), 'Receipt paper is 58mm or 80mm.'],
  [setup({ ...windows, name: '  ' }), 'Pick a printer.'],
  [setup({ ...network, host: 'printer/1' }), "A network printer's address is like 192.168.1.50."],
  [setup({ ...network, host: ' ' }), "A network printer's address is like 192.168.1.50."],
  ...[0, 65_536, 9100.5, '9100'].map((port): [unknown, string] => [
    setup({ ...network, port }),
    'A port is a whole number from 1 to 65535.',
  ]),
  [setup({ kind: 'serial' }), 'A printer is a Windows printer or a network printer.'],
  [setup('Till'), 'A printer is a Windows printer or a network printer.'],
  [{ printer: null, paper: '80mm' }, 'A drawer is on pin 2 or pin 5.'],
  [setup(null, { drawerPin: 3 }), 'A drawer is on pin 2 or pin 5.'],
])('refused: %j', (given, message) => {
  expect(() => checkSetup(given)).toThrow(expect.objectContaining({ code: 'invalidSetting', message }))
})

test('a setup is kept without what does not belong to it; a file that is none is a PC never set up', () => {
  const store = fileStore(file)
  expect(store.read()).toEqual(DEFAULT_SETUP)
  const checked = checkSetup(setup({ ...network, host: ' till-1 ', secret: 1 }, { drawerPin: null, more: 1 }))
  store.write(checked)
  expect(readFileSync(file, 'utf8')).toBe(
    '{\n\t"printer": {\n\t\t"kind": "network",\n\t\t"host": "till-1",\n\t\t"port": 9100\n\t},\n\t"paper": "80mm",\n\t"drawerPin": null\n}',
  )
  expect(fileStore(file).read()).toEqual(checked)
  expect(checkSetup(setup({ ...windows, name: ' Till ', driver: 'true' })).printer).toEqual({
    ...windows,
    name: ' Till ',
  })
  writeFileSync(file, JSON.stringify(setup(network, { drawerPin: 3 })))
  expect(store.read()).toEqual(DEFAULT_SETUP)
})
