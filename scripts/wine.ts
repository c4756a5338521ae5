/** Debian's wine64, where programs for Windows can be tried: it comes near to Windows but is not it. */
import { spawnSync } from 'node:child_process'
import { mkdirSync } from 'node:fs'

/** The newest Node.js that starts under Wine. */
export const WINE_NODE = '22.24.0'

/**
 * `place` becomes a Windows PC's disk. It lies outside the repository, since Wine puts a link to the whole machine in it,
 * which other tools would follow.
 */
export const openWine = (place: string) => {
  mkdirSync(`${place}/home`, { recursive: true })
  const env: NodeJS.ProcessEnv = {
    ...process.env,
    PATH: `${process.env.PATH}:/usr/lib/wine`,
    HOME: `${place}/home`, // the user's desktop and documents are here
    WINEPREFIX: `${place}/prefix`,
    WINEDEBUG: '-all',
  }
  // Node's pipes fail under Wine: what a program has to say comes through a file.
  const run = (args: string[], more: NodeJS.ProcessEnv = {}) => {
    const { error, status } = spawnSync('wine64', args, { cwd: place, env: { ...env, ...more }, stdio: 'ignore' })
    if (error) throw new Error("wine64 couldn't be started: on Debian, apt install wine64 brings it")
    return status
  }
  run(['winecfg', '-v', 'win10']) // as it comes, Wine says that it is an older Windows than Node.js takes
  return { env, run }
}
