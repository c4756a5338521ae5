/** A printer, a drawer and what Windows says of them, for a page that the test answers. */
import type { Core } from '@corvessa/domain-core'
import { readEscPos } from '@corvessa/receipt'
import { openHardware } from '../src/writer/hardware/hardware.ts'
import { memoryStore } from '../src/writer/hardware/hardware-file.ts'
import { PrinterUnreachable } from '../src/writer/hardware/hardware-ports.ts'

const INSTALLED = [
  { name: 'Microsoft Print to PDF', port: 'PORTPROMPT:', isDefault: true, network: false },
  { name: 'HP LaserJet M110 at the back office', port: 'IP_192.168.1.20', isDefault: false, network: true },
  { name: 'XP-80C', port: 'USB001', isDefault: false, network: false },
]

export const plugIn = (core: Core) => {
  const plugged = {
    on: true,
    /** What came to each printer: its name or address, and the drawer's kick or paper. */
    did: [] as string[],
  }
  const take = async (printer: string, bytes: Uint8Array) => {
    if (!plugged.on) throw new PrinterUnreachable('It is off.')
    const kicks = readEscPos(bytes).some(({ kind }) => kind === 'drawer')
    plugged.did.push(`${printer} ${kicks ? 'drawer' : 'paper'}`)
  }
  const store = memoryStore()
  const { handle } = openHardware(core, {
    spooler: { printers: async () => INSTALLED, printRaw: (printer, _, bytes) => take(printer, bytes) },
    network: { send: (host, port, bytes) => take(`${host}:${port}`, bytes) },
    driver: { printPage: async printer => void plugged.did.push(`${printer} page`) },
    store,
    share: { copy: async () => {}, openLink: async () => {} },
  })
  return Object.assign(plugged, { store, handle })
}
