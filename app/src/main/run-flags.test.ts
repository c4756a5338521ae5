import { expect, test } from 'vitest'
import { cloudUrlFrom, demoModeOf, runFlags } from './run-flags.ts'

test('an installed build reads neither its command line nor the environment', () => {
  const given = ['--seed-demo', '--e2e-hidden', '--cloud-url=https://elsewhere.example']
  expect(runFlags(true, given, 'https://elsewhere.example')).toEqual({ argv: [], cloudUrl: undefined })
})

test.each([
  [[], 'none'],
  [['--seed-demo'], 'plain'],
  [['--seed-demo=history', '--seed-demo=busy'], 'busy'],
  [['--seed-demo=everything'], 'none'],
])('%j runs on the demo %s', (argv, mode) => {
  expect(demoModeOf(argv)).toBe(mode)
})

const refused = (origin: string) => `The cloud must be reached over HTTPS: ${origin}`

test.each([
  [['--cloud-url=http://localhost:8080/a?b#c'], 'https://other.example', 'http://localhost:8080'],
  [['--cloud-url=https://one.example', '--cloud-url=https://two.example'], undefined, 'https://one.example'],
  [[], 'http://[::1]:81', 'http://[::1]:81'],
  [[], 'http://cloud.example', refused('http://cloud.example')],
  [[], 'http://localhost.example', refused('http://localhost.example')],
  [[], 'https://me:secret@cloud.example', refused('https://cloud.example')],
  [[], '', 'Invalid URL'],
  [['--cloud-url='], 'https://cloud.example', 'Invalid URL'],
])('%j and the environment %j: %s', (argv, cloudUrl, expected) => {
  const found = () => cloudUrlFrom({ argv, cloudUrl })
  if (/^https?:/.test(expected)) expect(found()).toBe(expected)
  else expect(found).toThrow(expected)
})
