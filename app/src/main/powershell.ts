/**
 * Windows' own PowerShell, started by its full path with nothing in its environment that another program could have put
 * there.
 */
import { execFile } from 'node:child_process'
import path from 'node:path'
import { startDetached, systemFolder } from '@corvessa/shell/system'

interface Ran {
  /** The exit code; null when the script could not be run. */
  code: number | null
  stdout: string
  timedOut: boolean
}

export type PowerShell = (script: string, environment: Record<string, string>, withinMs: number) => Promise<Ran>

const ownModulesOnly = `$env:PSModulePath = Join-Path $env:PATH 'WindowsPowerShell\\v1.0\\Modules'`

const powerShell = (script: string, environment: Record<string, string>) => {
  const system = systemFolder()
  const root = path.dirname(system)
  const inherited = ['USERPROFILE', 'TEMP', 'TMP'].flatMap(name => {
    const value = process.env[name]
    return value ? [[name, value]] : []
  })
  return {
    file: path.join(system, 'WindowsPowerShell', 'v1.0', 'powershell.exe'),
    args: ['-NoProfile', '-NonInteractive', '-Command', `${ownModulesOnly}\n${script}`],
    env: { SystemRoot: root, windir: root, PATH: system, ...Object.fromEntries(inherited), ...environment },
  }
}

export const runPowerShell: PowerShell = async (script, environment, withinMs) => {
  const { file, args, env } = powerShell(script, environment)
  const options = { env, timeout: withinMs, windowsHide: true, encoding: 'utf8' } as const
  return new Promise(resolve => {
    execFile(file, args, options, (error, stdout) => {
      const code = error ? error.code : 0
      resolve({ code: typeof code === 'number' ? code : null, stdout, timedOut: error?.killed === true })
    })
  })
}

/** Starts a script that goes on when this program has ended. */
export const startPowerShell = async (script: string, environment: Record<string, string>): Promise<void> => {
  const { file, args, env } = powerShell(script, environment)
  await startDetached(file, { args, env, hidden: true })
}
