/**
 * Refuses to start an installed build under a debugger or behind a proxy: somebody could read the keys of the pharmacy's
 * records there, or the sign-ins to the cloud.
 */
const WATCHING_SWITCHES = /^--(inspect|debug|remote-debugging|proxy|use-env-proxy|use-openssl-ca|tls-keylog|trace-tls)/
const WATCHING_VARIABLES = ['NODE_OPTIONS', 'NODE_EXTRA_CA_CERTS', 'NODE_USE_ENV_PROXY']

export const refuseWatchedLaunch = (switches: readonly string[], environment: NodeJS.ProcessEnv): void => {
  const watching =
    switches.find(given => WATCHING_SWITCHES.test(given.replaceAll('_', '-'))) ?? // Node.js takes either
    WATCHING_VARIABLES.find(name => environment[name])
  if (watching) throw new Error(`It doesn't run with ${watching}, by which others could watch it.`)
  delete environment.NODE_TLS_REJECT_UNAUTHORIZED // it would let anybody pass for the cloud
}
