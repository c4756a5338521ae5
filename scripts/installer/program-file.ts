/** Corvessa.exe: Node.js for Windows with our name, icon and start script in it, and no console. */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { Data, NtExecutable, NtExecutableResource, Resource } from 'resedit'

export interface ProgramFile {
  /** Node.js for Windows, and one of the same version that runs here. */
  node: { windows: string; here: string }
  version: string
  icon: Buffer
}

const WINDOWS_SUBSYSTEM = 2
const ENGLISH = 1033
const UNICODE = 1200
const RAW_DATA = 10
/** In the file of Node.js a 0 follows this text. Only if it is a 1, Node.js looks for an embedded script. */
const FUSE = 'NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2:'

export const programFile = ({ node, version, icon }: ProgramFile): Buffer => {
  const exe = NtExecutable.from(readFileSync(node.windows), { ignoreCert: true }) // its signature ends with the first change
  exe.newHeader.optionalHeader.subsystem = WINDOWS_SUBSYSTEM
  const resources = NtExecutableResource.from(exe)

  const [group] = Resource.IconGroupEntry.fromEntries(resources.entries)
  const icons = Data.IconFile.from(icon).icons.map(({ data }) => data)
  Resource.IconGroupEntry.replaceIconsForResource(resources.entries, group?.id ?? 1, group?.lang ?? ENGLISH, icons)

  const info = Resource.VersionInfo.createEmpty()
  info.lang = ENGLISH
  const numbers = windowsVersion(version)
  info.setFileVersion(numbers, ENGLISH)
  info.setProductVersion(numbers, ENGLISH)
  const words = { FileDescription: 'Corvessa', ProductName: 'Corvessa', OriginalFilename: 'Corvessa.exe' }
  info.setStringValues({ lang: ENGLISH, codepage: UNICODE }, words)
  resources.entries = resources.entries.filter(({ type }) => type !== 16)
  info.outputToResourceEntries(resources.entries)

  const script = embeddedScript(node.here)
  resources.replaceResourceEntry({ type: RAW_DATA, id: 'NODE_SEA_BLOB', lang: 0, codepage: 0, bin: script })
  resources.outputResource(exe)
  const file = Buffer.from(exe.generate())
  const fuse = file.indexOf(`${FUSE}0`)
  if (fuse < 0) throw new Error(`${node.windows} takes no embedded script`)
  file.write('1', fuse + FUSE.length)
  return file
}

/** Windows knows four whole numbers of 16 bits. */
export const windowsVersion = (version: string): string =>
  [...version.replace(/-.*/, '').split('.'), '0'].map(number => Math.min(Number(number), 65_535)).join('.')

const embeddedScript = (node: string): ArrayBuffer => {
  const folder = mkdtempSync(path.join(tmpdir(), 'embedded-'))
  try {
    const settings = {
      main: path.join(import.meta.dirname, 'boot.js'),
      output: path.join(folder, 'script'),
      disableExperimentalSEAWarning: true,
      execArgv: ['--max-semi-space-size=16'],
      execArgvExtension: 'none', // NODE_OPTIONS has no say in an installed program
    }
    writeFileSync(path.join(folder, 'settings.json'), JSON.stringify(settings))
    execFileSync(node, ['--experimental-sea-config', 'settings.json'], {
      cwd: folder,
      stdio: 'ignore',
    })
    return new Uint8Array(readFileSync(settings.output)).buffer
  } finally {
    rmSync(folder, { recursive: true })
  }
}
