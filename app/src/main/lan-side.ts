/**
 * What the main process does so that the pharmacy's PCs find each other: it keeps the LAN process running, hands it and
 * the writer the pharmacy's keys, and sees to it that the firewall lets the others in.
 */
import { networkInterfaces } from 'node:os'
import path from 'node:path'
import type { ChannelEnd, Desktop } from '@corvessa/shell'
import { publicKeyOf } from '@corvessa/sync'
import { lanSecretsOf } from '../lan/secrets.ts'
import type { DeviceSecrets } from '../shared/device-secrets.ts'
import type { LanAnswer, LanCall } from '../shared/device-setup.ts'
import type { LanDiscovery } from '../shared/lan-messages.ts'
import { provenFrom } from '../shared/lan-proven.ts'
import type { ToWriter } from '../shared/writer-messages.ts'
import { openHeldKeys } from './held-keys.ts'
import { type LanProcess, startLan } from './lan-process.ts'
import { ListenWatch, networkKey } from './listen-watch.ts'
import { lanDiscoveryFrom, switchValue } from './run-flags.ts'
import { readSealedFile, writeSealedFile } from './sealed-file.ts'
import { firewallForRun, installedFirewall } from './windows-firewall.ts'

export interface LanSideDeps {
  toWriter(message: ToWriter, end?: ChannelEnd): void
  /** Called when a PC was heard that isn't on the key list. */
  keysWanted(): void
}

export const openLanSide = (desktop: Desktop, argv: readonly string[], { toWriter, keysWanted }: LanSideDeps) => {
  const { packaged, paths, sealer } = desktop
  const discovery = lanDiscoveryFrom(argv)
  const firewall = packaged ? installedFirewall(paths.executable) : firewallForRun(argv)
  const provenFile = path.join(paths.userData, 'lan-proven.sealed')
  let lan: LanProcess | null = null
  let watch: ListenWatch | null = null
  let askingFirewall = false

  const keys = openHeldKeys({
    file: path.join(paths.userData, 'lan-keys.sealed'),
    sealer,
    changed: ({ keys: list, version, timeKeys = [] }) => {
      toWriter({ type: 'keys', keys: list, version, timeKeys })
      lan?.post({ type: 'keys', keys: list, version })
      watch?.look() // only with another PC does it matter whether this one can be reached
    },
  })

  const watchListening = (deviceId: string): ListenWatch => {
    const made = new ListenWatch({
      look: firewall.look,
      network: () => networkKey(networkInterfaces()),
      others: () => keys.others(deviceId),
      changed: on => lan?.post({ type: 'listening', on }),
    })
    made.start()
    return made
  }

  const startProcess = ({ identity, databaseKey, signingKey }: DeviceSecrets, found: LanDiscovery): LanProcess =>
    startLan({
      desktop,
      openMessage: () => {
        const listening = watch ? watch.current() : true
        return {
          type: 'open',
          deviceId: identity.id,
          pharmacyId: identity.pharmacyId,
          secrets: lanSecretsOf(databaseKey),
          publicKey: publicKeyOf(signingKey),
          keys: keys.current(),
          discovery: found,
          proven: provenFrom(readSealedFile(provenFile, sealer)),
          listening: listening === true,
          decided: listening !== null,
        }
      },
      giveWriter: end => toWriter({ type: 'lanPort' }, end),
      heard: message => {
        if (message.type === 'failed') console.error("main: LAN sync couldn't start", message.message)
        if (message.type === 'keysWanted') keysWanted()
        if (message.type !== 'proven') return
        try {
          writeSealedFile(provenFile, sealer, message.proven)
        } catch {} // the next message has all of it again
      },
    })

  /** The state of the firewall for the page; null when Windows doesn't tell. */
  const look = async () => {
    const looked = await (watch ? watch.lookForScreen() : firewall.look())
    return looked === 'timedOut' ? null : (looked?.firewall ?? null)
  }

  return {
    /** Whether this run finds other PCs at all. */
    sync: discovery !== null,
    heldKeys: keys.of,
    takeKeys: keys.take,
    /** For a registered PC, once its writer has opened the records. */
    start: (secrets: DeviceSecrets): void => {
      const simulated = !packaged && switchValue(argv, 'firewall-state') !== undefined
      if (discovery?.kind === 'mdns' || (!discovery && simulated)) watch ??= watchListening(secrets.identity.id)
      if (discovery) lan = startProcess(secrets, discovery)
    },
    stop: () => lan?.stop(),
    answer: async ({ kind }: LanCall): Promise<LanAnswer> => {
      const status = { kind: 'lanFirewall' } as const
      if (kind === 'lanListening') return { ok: true, status: { kind }, notReaching: watch?.keepsFromOthers() ?? false }
      if (kind === 'lanFirewall') return { ok: true, status, firewall: await look() }
      if (askingFirewall) return { ok: false, failure: { code: 'refused' } }
      askingFirewall = true
      try {
        const asked = await firewall.allow()
        return { ok: true, status, firewall: await look(), asked }
      } finally {
        askingFirewall = false
      }
    },
  }
}
