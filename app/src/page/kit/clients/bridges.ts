/** The two objects through which alone the page reaches the other processes: it has no network and no disk. */
import type { DeviceBridge } from '../../../shared/device-setup.ts'
import type { WriterBridge } from '../../../shared/writer-requests.ts'

declare global {
  var corvessaWriter: WriterBridge
  var corvessaDevice: DeviceBridge
}
