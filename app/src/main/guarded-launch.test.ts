import { expect, test } from 'vitest'
import { refuseWatchedLaunch } from './guarded-launch.ts'

test.each<[string[], NodeJS.ProcessEnv, string]>([
  [['--title=Corvessa', '--inspect-brk=9229'], {}, '--inspect-brk=9229'],
  [['--tls_keylog=keys'], {}, '--tls_keylog=keys'],
  [[], { NODE_OPTIONS: '--inspect' }, 'NODE_OPTIONS'],
])('an installed build started with %j and %j does not run', (switches, environment, named) => {
  expect(() => refuseWatchedLaunch(switches, environment)).toThrow(`It doesn't run with ${named},`)
})

test('an installed build checks certificates, whatever its environment says', () => {
  const environment: NodeJS.ProcessEnv = { PATH: '/bin', NODE_TLS_REJECT_UNAUTHORIZED: '0' }
  refuseWatchedLaunch(['--title=Corvessa'], environment)
  expect(environment).toEqual({ PATH: '/bin' })
})
