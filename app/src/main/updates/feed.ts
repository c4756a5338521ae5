/** The address where this run looks for updates, and the keys by which it believes them. */
import { UPDATE_FEED_PATH } from '@corvessa/cloud'
import { LOCAL_HOSTS, switchValue } from '../run-flags.ts'
import { RELEASE_KEYS } from './release-keys.ts'

export interface UpdateFeed {
  /** The cloud to which this PC proves itself at each check. */
  cloudUrl: string
  feedUrl: string
  /** Whether the feed is a test's, on this machine. What it offers is checked, but never run. */
  fake: boolean
  keys: readonly string[]
}

export const feedAt = (cloudUrl: string, fake: boolean, keys: readonly string[]): UpdateFeed => {
  const { origin } = new URL(cloudUrl)
  return { cloudUrl: origin, feedUrl: origin + UPDATE_FEED_PATH, fake, keys }
}

interface Run {
  packaged: boolean
  /** The cloud with which this PC is registered. */
  registeredCloud: string | undefined
}

/** Null for a run without updates: on a PC that has no cloud, or from the sources. */
export const updateFeedFrom = (argv: readonly string[], { packaged, registeredCloud }: Run): UpdateFeed | null => {
  if (packaged) return registeredCloud === undefined ? null : feedAt(registeredCloud, false, RELEASE_KEYS)
  const given = URL.parse(switchValue(argv, 'update-cloud') ?? '')
  if (given?.protocol !== 'http:' || !LOCAL_HOSTS.includes(given.hostname)) return null
  const keySwitch = '--update-key='
  const keys = argv.filter(arg => arg.startsWith(keySwitch)).map(arg => arg.slice(keySwitch.length))
  return feedAt(given.origin, true, keys)
}
