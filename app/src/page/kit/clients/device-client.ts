import type { DeviceAnswer, DeviceCall, LanAnswer, LanCall } from '../../../shared/device-setup.ts'
import './bridges.ts'

/** Asks the main process about setting this PC up. Never throws: when it can't be reached, that is answered as a failure. */
export const callDevice = async <Call extends DeviceCall>(call: Call): Promise<DeviceAnswer<Call>> => {
  try {
    return await globalThis.corvessaDevice.call(call)
  } catch {
    return { ok: false, failure: { code: 'internal' } }
  }
}

/** Asks the main process about the other PCs. */
export const callLan = async (call: LanCall): Promise<LanAnswer> => {
  try {
    return await globalThis.corvessaDevice.call(call)
  } catch {
    return { ok: false, failure: { code: 'refused' } }
  }
}
