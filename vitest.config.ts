import { defineConfig } from 'vitest/config'
import { closingLine } from './scripts/closing-line.ts'

export default defineConfig({
  test: {
    include: ['*/src/**/*.test.{ts,tsx}', '*/test/*.test.ts', 'scripts/*.test.ts'],
    globalSetup: 'scripts/build-page.ts',
    testTimeout: 180_000, // tests wait for what they expect; a loaded machine takes its time
    hookTimeout: 180_000,
    expect: { poll: { timeout: 60_000 } },
    reporters: ['default', closingLine],
  },
})
