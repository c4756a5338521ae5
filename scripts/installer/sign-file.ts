/** `node sign-file.ts Corvessa.exe` signs a program for Windows with the certificate of the settings. */
import { execFileSync } from 'node:child_process'
import { renameSync } from 'node:fs'
import { settingsFrom } from './settings.ts'

const [file = ''] = process.argv.slice(2)
const { certificate } = settingsFrom(process.env)
if (!certificate) throw new Error('CORVESSA_CERTIFICATE names no certificate')
const { passwordFile, timestampUrl } = certificate
const options = [
  ...['-pkcs12', certificate.file, '-h', 'sha256', '-n', 'Corvessa'],
  ...(passwordFile ? ['-readpass', passwordFile] : []),
  ...(timestampUrl ? ['-ts', timestampUrl] : []), // with it the signature outlives the certificate
]
execFileSync('osslsigncode', ['sign', ...options, '-in', file, '-out', `${file}.signed`], {
  stdio: ['ignore', 'ignore', 'inherit'],
})
renameSync(`${file}.signed`, file)
