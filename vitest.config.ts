import { defineConfig } from 'vitest/config'
import { BaseSequencer, type TestSpecification } from 'vitest/node'
import { closingLine } from './scripts/closing-line.ts'

/** The walks take the longest of all: begun last, as such a short file is, they would keep everybody waiting alone. */
class WalksFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const isOther = ({ moduleId }: TestSpecification) => Number(!moduleId.endsWith('/walks.test.ts'))
    return (await super.sort(files)).toSorted((one, other) => isOther(one) - isOther(other))
  }
}

export default defineConfig({
  test: {
    include: ['*/src/**/*.test.{ts,tsx}', '*/test/*.test.ts', 'scripts/*.test.ts'],
    globalSetup: 'scripts/build-page.ts',
    sequence: { sequencer: WalksFirst },
    testTimeout: 300_000, // tests wait for what they expect; a loaded machine takes its time
    hookTimeout: 300_000,
    expect: { poll: { timeout: 120_000 } },
    // Tests of the page press keys in real time, which a machine that pauses for a moment can spoil. The end of the run names
    // those that were tried again.
    retry: 1,
    reporters: ['default', closingLine],
  },
})
