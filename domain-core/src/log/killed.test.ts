import { spawn } from 'node:child_process'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { chanceOf, openPc, openSqlite, verifyChain } from '@corvessa/testing'
import { expect, test } from 'vitest'

const recorder = fileURLToPath(import.meta.resolve('@corvessa/testing/recording-pc'))

/** Runs the recorder for a moment, kills it, and answers the last entry that it had confirmed. */
const killedWhileRecording = async (file: string, afterEntries: number, afterMs: number): Promise<string> => {
  const child = spawn(process.execPath, [recorder, file], { stdio: ['ignore', 'pipe', 'inherit'] })
  let said = ''
  for await (const chunk of child.stdout) {
    said += chunk
    if (said.split('\n').length > afterEntries) setTimeout(() => child.kill('SIGKILL'), afterMs)
  }
  return said.split('\n').at(-2)!
}

test('a PC killed while it records loses nothing that was confirmed, and its chain holds', {
  timeout: 60_000,
}, async () => {
  const folder = await mkdtemp(join(tmpdir(), 'corvessa-killed-'))
  const chance = chanceOf(Date.now())
  try {
    const file = join(folder, 'pharmacy.db')
    for (let time = 0; time < 12; time++) {
      const confirmed = await killedWhileRecording(file, 1 + chance.below(20), chance.below(8))
      const pc = await openPc('a', { db: openSqlite(file) })
      const chain = await pc.core.query({ type: 'entries' })
      verifyChain(chain)
      expect(chain.map(entry => entry.id)).toContain(confirmed)
      expect(chain.length % 2).toBe(0)
      const shown = await pc.db.selectFrom('added_pack_levels').select('position').execute()
      expect(shown).toHaveLength(chain.length)
      await pc.close()
    }
  } finally {
    await rm(folder, { recursive: true })
  }
})
