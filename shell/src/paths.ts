/*
 * Works out where the program keeps its data and finds its resources and the user's documents,
 * asking Windows for its known folders and elsewhere using the XDG settings, with the usual
 * folders under the home folder as the last resort.
 */
import { execFileSync } from 'node:child_process'
import { homedir, tmpdir } from 'node:os'
import path from 'node:path'
import type { DesktopPaths } from './desktop.ts'

const windows = process.platform === 'win32' ? await import('./windows/dialogs.ts') : null

const linuxDocuments = (): string => {
  try {
    const said = execFileSync('xdg-user-dir', ['DOCUMENTS'], { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] })
    // The answer ends with a line break, which must not become part of the path; an empty answer
    // falls through to the usual name.
    if (said.trim()) return said.trim()
  } catch {
    // Without `xdg-user-dir` the folder has its usual name.
  }
  return path.join(homedir(), 'Documents')
}

export const findPaths = (program: { name: string; folder: string; packaged: boolean }): DesktopPaths => ({
  userData: path.join(
    windows?.knownFolder('roamingData') ?? process.env.XDG_CONFIG_HOME ?? path.join(homedir(), '.config'),
    program.name,
  ),
  resources: program.packaged ? path.join(path.dirname(process.execPath), 'resources') : program.folder,
  documents: windows?.knownFolder('documents') ?? linuxDocuments(),
  temp: tmpdir(),
  executable: process.execPath,
})
