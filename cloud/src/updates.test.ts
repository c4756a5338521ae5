import { expect, test } from 'vitest'
import { parseVersion } from './updates.ts'

const read = (text: string) => {
  const { major, minor, patch, prerelease } = parseVersion(text) ?? {}
  return major === undefined ? null : [major, minor, patch, ...(prerelease ?? [])]
}

const part = 'a'.repeat(20)

test.each([
  ['1.2.3', [1, 2, 3]],
  ['0.999999.0-beta.1.0a.-.0', [0, 999999, 0, 'beta', '1', '0a', '-', '0']],
  [`1.2.3-${part}.${part}`, [1, 2, 3, part, part]],
  ...['01.2.3', '1.2', '1.2.3.4', '1.2.3+build5', '1000000.0.0', 'v1.2.3', '1.2.3\n', '1.2.3-'].map(none),
  ...['1.2.3-beta..1', '1.2.3-01', '1.2.3-a.b.c.d.e.f', `1.2.3-${part}a`, `1.2.3-${part}.${part}.${part}`].map(none),
])('the version %j is read as %j', (text, version) => {
  expect(read(text)).toEqual(version)
})

function none(text: string): [string, null] {
  return [text, null]
}
