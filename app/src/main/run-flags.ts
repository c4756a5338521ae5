/**
 * What the command line and the environment may change in a run. Both are for development: an installed build reads
 * neither, so that nobody at a counter can start it on made-up data or against another cloud.
 */
import { CORVESSA_CLOUD_URL } from '@corvessa/cloud'
import type { LanDiscovery } from '../shared/lan-messages.ts'
import type { DemoMode } from '../shared/writer-messages.ts'

export interface RunFlags {
  argv: readonly string[]
  /** The cloud's address from the environment. */
  cloudUrl: string | undefined
}

export const runFlags = (packaged: boolean, argv: readonly string[], cloudUrl: string | undefined): RunFlags =>
  packaged ? { argv: [], cloudUrl: undefined } : { argv, cloudUrl }

/** When a switch is given more than once, the first counts. */
export const switchValue = (argv: readonly string[], name: string): string | undefined =>
  argv.find(arg => arg.startsWith(`--${name}=`))?.slice(name.length + 3)

const DEMO_MODES = ['busy', 'conflicts', 'fast-clock', 'catalogue-change', 'product-merge', 'history'] as const

export const demoModeOf = (argv: readonly string[]): DemoMode =>
  DEMO_MODES.find(mode => argv.includes(`--seed-demo=${mode}`)) ?? (argv.includes('--seed-demo') ? 'plain' : 'none')

/** "hidden" is for tests: no window is seen, and a failed start is written to the error log instead of a box. */
export const windowMode = (argv: readonly string[]): 'shown' | 'hidden' =>
  argv.includes('--e2e-hidden') ? 'hidden' : 'shown'

/** How this run's PC finds the others, or null: a hidden window is a test's, which other programs must not find. */
export const lanDiscoveryFrom = (argv: readonly string[]): LanDiscovery | null => {
  const folder = switchValue(argv, 'lan-folder')
  if (folder !== undefined) return { kind: 'folder', folder }
  return windowMode(argv) === 'hidden' ? null : { kind: 'mdns' }
}

export const LOCAL_HOSTS = ['localhost', '127.0.0.1', '[::1]']

/** The origin of the cloud at which a new PC registers. An empty value isn't passed over: it is no address, and fails. */
export const cloudUrlFrom = ({ argv, cloudUrl }: RunFlags): string => {
  const { protocol, hostname, username, password, origin } = new URL(
    switchValue(argv, 'cloud-url') ?? cloudUrl ?? CORVESSA_CLOUD_URL,
  )
  const safe = protocol === 'https:' || (protocol === 'http:' && LOCAL_HOSTS.includes(hostname))
  if (!safe || username || password) throw new Error(`The cloud must be reached over HTTPS: ${origin}`)
  return origin
}
