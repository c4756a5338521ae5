import type { Reporter, TestCase } from 'vitest/node'

/** Where a test stands, its name, and what its first try failed with. */
const triedAgain = (test: TestCase): string => {
  const [why = ''] = test.result().errors?.[0]?.message.split('\n') ?? []
  return `  ${test.module.relativeModuleId} > ${test.fullName}: ${why}`
}

/**
 * Ends a test run with one line that a machine can read. What broke outside of any test counts as failed too. Before it
 * stand the tests that passed only when they were tried again.
 */
export const closingLine: Reporter = {
  onTestRunEnd: (files, errorsOutside) => {
    let passed = 0
    let failed = errorsOutside.length
    const atSecondTry: string[] = []
    for (const file of files) {
      for (const suite of [file, ...file.children.allSuites()]) failed += suite.errors().length
      for (const test of file.children.allTests()) {
        if (test.result().state === 'passed') passed++
        if (test.result().state === 'failed') failed++
        if (test.diagnostic()?.flaky) atSecondTry.push(triedAgain(test))
      }
    }
    if (atSecondTry.length > 0) console.log(['Passed only when tried again:', ...atSecondTry].join('\n'))
    console.log(`${passed} passed, ${failed} failed`)
  },
}
