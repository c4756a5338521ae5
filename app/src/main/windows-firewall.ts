/** What Windows' firewall says about other PCs reaching this program, and the rule that lets them in. */
import { fields, isText } from '@corvessa/domain-core/signed'
import type { FirewallAsked, LanFirewall } from '../shared/device-setup.ts'
import { type PowerShell, runPowerShell } from './powershell.ts'
import { switchValue } from './run-flags.ts'

/** What Windows says; null when it can't be read. */
export type FirewallLook = { firewall: LanFirewall; mayListen: boolean } | 'timedOut' | null

export interface Firewall {
  look(): Promise<FirewallLook>
  /** Asks for the rule. Windows then asks the user for an administrator's approval. */
  allow(): Promise<FirewallAsked>
}

/** What Windows answers, in its own words. */
export interface FirewallRead {
  rules: { action: string; enabled: string; profile: string }[]
  /** The category of each connected network. */
  networks: string[]
  profiles: { name: string; enabled: string }[]
}

/** Whether the firewall is off for every network that this PC is on. */
const firewallOff = ({ networks, profiles }: FirewallRead): boolean =>
  networks.length > 0 &&
  networks.every(network => {
    const named = network === 'DomainAuthenticated' ? 'Domain' : network
    return profiles.some(({ name, enabled }) => name === named && enabled === 'False')
  })

const onPrivate = ({ enabled, profile }: FirewallRead['rules'][number]): boolean =>
  enabled === 'True' && (profile === 'Any' || profile.split(', ').includes('Private'))

const lanFirewallOf = (read: FirewallRead): LanFirewall => {
  if (firewallOff(read)) return 'allowed'
  const actions = read.rules.filter(onPrivate).map(({ action }) => action)
  if (actions.includes('Block')) return 'blocked'
  if (!actions.includes('Allow')) return 'notAllowed'
  return read.networks.length === 0 || read.networks.includes('Private') ? 'allowed' : 'notPrivate'
}

export const lookOf = (read: FirewallRead): FirewallLook => {
  const firewall = lanFirewallOf(read)
  return { firewall, mayListen: firewallOff(read) || (firewall === 'allowed' && read.networks.includes('Private')) }
}

const READ_WITHIN_MS = 30_000
const ASK_WITHIN_MS = 10 * 60_000
const DECLINED = 1223

const readScript = `$ErrorActionPreference = 'Stop'
try { $filters = @(Get-NetFirewallApplicationFilter -Program $env:CORVESSA_EXE) }
catch { if ($_.CategoryInfo.Category -ne 'ObjectNotFound') { throw }; $filters = @() }
$rules = @($filters | ForEach-Object { Get-NetFirewallRule -AssociatedNetFirewallApplicationFilter $_ } |
  Where-Object { [string]$_.Direction -eq 'Inbound' } |
  ForEach-Object { @{ action = [string]$_.Action; enabled = [string]$_.Enabled; profile = [string]$_.Profile } })
$networks = @(Get-NetConnectionProfile | ForEach-Object { [string]$_.NetworkCategory })
$profiles = @(Get-NetFirewallProfile -PolicyStore ActiveStore | ForEach-Object {
  @{ name = [string]$_.Name; enabled = [string]$_.Enabled } })
ConvertTo-Json -Compress -Depth 3 @{ rules = $rules; networks = $networks; profiles = $profiles }`

const askScript = `$ErrorActionPreference = 'Stop'
$netsh = @{ FilePath = Join-Path $env:PATH 'netsh.exe'; ArgumentList = $env:CORVESSA_NETSH_ARGS }
try { $ran = Start-Process @netsh -Verb RunAs -WindowStyle Hidden -Wait -PassThru } catch { exit ${DECLINED} }
exit $ran.ExitCode`

const addRuleArguments = (executable: string): string =>
  'advfirewall firewall add rule name="Corvessa LAN sync" dir=in action=allow enable=yes profile=private ' +
  `remoteip=localsubnet protocol=any program="${executable}"`

export const installedFirewall = (executable: string, run: PowerShell = runPowerShell): Firewall => ({
  look: async () => {
    try {
      const { code, stdout, timedOut } = await run(readScript, { CORVESSA_EXE: executable }, READ_WITHIN_MS)
      if (timedOut) return 'timedOut'
      const read = code === 0 ? firewallReadFrom(JSON.parse(stdout)) : null
      return read && lookOf(read)
    } catch {
      return null
    }
  },
  allow: async () => {
    if (executable.includes('"')) return 'notAdded' // it would end the argument and begin others
    try {
      const { code } = await run(askScript, { CORVESSA_NETSH_ARGS: addRuleArguments(executable) }, ASK_WITHIN_MS)
      if (code === 0) return 'added'
      return code === DECLINED ? 'declined' : 'notAdded'
    } catch {
      return 'notAdded'
    }
  },
})

const isRule = fields<FirewallRead['rules'][number]>({ action: isText, enabled: isText, profile: isText })
const isProfile = fields<FirewallRead['profiles'][number]>({ name: isText, enabled: isText })

const firewallReadFrom = (value: unknown): FirewallRead | null => {
  const { rules, networks, profiles } = (value ?? {}) as Partial<Record<string, unknown>>
  if (!Array.isArray(rules) || !Array.isArray(networks)) return null
  return {
    rules: rules.filter(isRule),
    networks: networks.filter(isText),
    profiles: Array.isArray(profiles) ? profiles.filter(isProfile) : [],
  }
}

/** In development nothing is asked of Windows: `--firewall-state=` says what it would answer. */
export const firewallForRun = (argv: readonly string[]): Firewall => {
  const said = switchValue(argv, 'firewall-state')
  const declines = said === 'declines'
  const states: (string | undefined)[] = ['notAllowed', 'blocked', 'notPrivate'] satisfies LanFirewall[]
  let firewall = declines ? 'notAllowed' : states.includes(said) ? (said as LanFirewall) : null
  return {
    look: async () => firewall && { firewall, mayListen: firewall === 'allowed' },
    allow: async () => {
      if (declines) return 'declined'
      if (firewall === null) return 'notAdded'
      firewall = 'allowed'
      return 'added'
    },
  }
}
