import { defineConfig } from 'vitest/config'
import { closingLine } from './scripts/closing-line.ts'

export default defineConfig({
  test: {
    include: ['*/src/**/*.test.{ts,tsx}', '*/test/*.test.ts', 'scripts/*.test.ts'],
    globalSetup: 'scripts/build-page.ts',
    testTimeout: 180_000, // tests wait for what they expect; a loaded machine takes its time
    hookTimeout: 180_000,
    expect: { poll: { timeout: 60_000 } },
    // Tests of the page press keys in real time, which a machine that pauses for a moment can spoil. Its log names each retry.
    retry: process.env.CI ? 1 : 0,
    reporters: ['default', closingLine],
  },
})
