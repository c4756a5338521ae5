import { defineConfig } from 'vitest/config'
import { BaseSequencer, type TestSpecification } from 'vitest/node'
import { closingLine } from './scripts/closing-line.ts'

/**
 * What takes the longest begins first: the walks through all screens, the random trading, and then whatever starts whole
 * programs. Vitest itself begins with the longest files, as long as it has timed none, and would end with these.
 */
const LONGEST = ['/walks.test.ts', '/random-pharmacy.test.ts', '/app/test/']

class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const rank = ({ moduleId }: TestSpecification) => {
      const place = LONGEST.findIndex(part => moduleId.includes(part))
      return place === -1 ? LONGEST.length : place
    }
    return (await super.sort(files)).toSorted((one, other) => rank(one) - rank(other))
  }
}

export default defineConfig({
  test: {
    include: ['*/src/**/*.test.{ts,tsx}', '*/test/*.test.ts', 'scripts/*.test.ts'],
    globalSetup: 'scripts/build-page.ts',
    sequence: { sequencer: LongestFirst },
    testTimeout: 300_000, // tests wait for what they expect; a loaded machine takes its time
    hookTimeout: 300_000,
    expect: { poll: { timeout: 120_000 } },
    // Tests of the page press keys in real time, which a machine that pauses for a moment can spoil. The end of the run names
    // those that were tried again.
    retry: 1,
    reporters: ['default', closingLine],
  },
})
