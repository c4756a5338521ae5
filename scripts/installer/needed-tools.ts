import { spawnSync } from 'node:child_process'

/** Ends the script, and says what to install, when one of these tools isn't there. Each is named with its Debian package. */
export const needTools = (tools: Record<string, string>): void => {
  const missing = Object.entries(tools).filter(([tool]) => spawnSync(tool, ['-VERSION']).error)
  if (missing.length === 0) return
  for (const [tool, packaged] of missing)
    console.error(`${tool} is missing: on Debian, apt install ${packaged} brings it.`)
  process.exit(1)
}
