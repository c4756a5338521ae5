import type { Reporter } from 'vitest/node'

/** Ends a test run with one line that a machine can read. What broke outside of any test counts as failed too. */
export const closingLine: Reporter = {
  onTestRunEnd: (files, errorsOutside) => {
    let passed = 0
    let failed = errorsOutside.length
    for (const file of files) {
      for (const suite of [file, ...file.children.allSuites()]) failed += suite.errors().length
      for (const test of file.children.allTests()) {
        if (test.result().state === 'passed') passed++
        if (test.result().state === 'failed') failed++
      }
    }
    console.log(`${passed} passed, ${failed} failed`)
  },
}
