/** The updater's settings, as the installer wrote them. They are logged, for finding out why a PC gets no updates. */
import { readFileSync } from 'node:fs'
import path from 'node:path'

interface UpdateConfig {
  updaterCacheDirName: string
  /** The publishers whose signature an update must have. */
  publisherNames: string[]
}

export const logUpdateConfig = (resources: string): void => {
  const config = installedUpdateConfig(resources)
  if (!config) {
    console.log("main: no update config: updates can't download")
    return
  }
  const checked = config.publisherNames.length > 0 ? 'checked' : 'not checked'
  console.log(`main: update config read: ${config.updaterCacheDirName}, signature ${checked}`)
}

export const installedUpdateConfig = (resources: string): UpdateConfig | null => {
  try {
    return installedUpdateConfigFrom(readFileSync(path.join(resources, 'app-update.yml'), 'utf8'))
  } catch {
    return null
  }
}

export const installedUpdateConfigFrom = (text: string): UpdateConfig | null => {
  const lines = text.split(/\r?\n/)
  const folder = lines.map(line => /^\s*updaterCacheDirName:\s*(\S+)\s*$/.exec(line)?.[1]).find(Boolean)
  return folder ? { updaterCacheDirName: folder, publisherNames: publisherNamesIn(lines) } : null
}

/** One name on the key's own line, or a list of them below it. */
const publisherNamesIn = (lines: readonly string[]): string[] => {
  const at = lines.findIndex(line => /^\s*publisherName:/.test(line))
  if (at < 0) return []
  const own = lines[at]?.replace(/^\s*publisherName:/, '').trim()
  if (own) return [withoutQuotes(own)]
  const below = lines.slice(at + 1).filter(line => line.trim())
  const end = below.findIndex(line => !/^\s+-/.test(line))
  return below.slice(0, end < 0 ? undefined : end).map(line => withoutQuotes(line.replace(/^\s+-/, '').trim()))
}

const withoutQuotes = (name: string): string => name.replace(/^['"]/, '').replace(/['"]$/, '')
