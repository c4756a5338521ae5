/** What the build of an installer takes from its environment. Nothing of it lies in the repository. */
export interface InstallerSettings {
  /** The public keys whose releases the program takes as updates: base64 of their DER, the release machine's first. */
  releaseKeys: string[]
  /** The release machine's private key, a PEM file. */
  releaseSigningKey: string | undefined
  /** A PKCS#12 file, and one with its password. */
  certificate: { file: string; passwordFile: string | undefined; timestampUrl: string | undefined } | null
}

export const settingsFrom = (env: NodeJS.ProcessEnv): InstallerSettings => ({
  releaseKeys: (env.CORVESSA_RELEASE_KEYS ?? '').split(/[\s,]+/).filter(Boolean),
  releaseSigningKey: env.CORVESSA_RELEASE_SIGNING_KEY,
  certificate: env.CORVESSA_CERTIFICATE
    ? {
        file: env.CORVESSA_CERTIFICATE,
        passwordFile: env.CORVESSA_CERTIFICATE_PASSWORD_FILE,
        timestampUrl: env.CORVESSA_TIMESTAMP_URL,
      }
    : null,
})
