/**
 * `npm run installer` makes `dist/installer/Corvessa Setup {version}.exe` and beside it `latest.json`, by which the cloud
 * offers it as an update. It runs on Linux; scripts/installer/settings.ts says what it takes from the environment.
 */
import { createHash } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { releaseMessage, UPDATE_CHANNEL } from '@corvessa/app/release'
import { signerOf } from '@corvessa/sync'
import { buildInstaller } from './installer/build-installer.ts'
import { needTools } from './installer/needed-tools.ts'
import { settingsFrom } from './installer/settings.ts'

const { releaseKeys, releaseSigningKey, certificate } = settingsFrom(process.env)

needTools({ makensis: 'nsis', ...(certificate && { osslsigncode: 'osslsigncode' }) })

const root = path.join(import.meta.dirname, '..')
const { version }: { version: string } = JSON.parse(readFileSync(path.join(root, 'app/package.json'), 'utf8'))
const folder = path.join(root, 'dist/installer')
const installer = await buildInstaller({ folder, version, releaseKeys, signed: certificate !== null })

const bytes = readFileSync(installer)
const sha512 = createHash('sha512').update(bytes).digest('base64')
const message = releaseMessage({ version, channel: UPDATE_CHANNEL, sha512, size: bytes.length })
const signature = releaseSigningKey && signerOf(readFileSync(releaseSigningKey, 'utf8')).sign(message)
const file = { url: encodeURIComponent(path.basename(installer)), sha512, signature, size: bytes.length }
writeFileSync(path.join(folder, 'latest.json'), `${JSON.stringify({ version, files: [file] }, null, 2)}\n`)

console.log(installer)
if (releaseKeys.length === 0) console.log('It takes no updates: CORVESSA_RELEASE_KEYS names no keys.')
if (!certificate) console.log('Windows will warn of it: CORVESSA_CERTIFICATE names no certificate to sign it with.')
if (!signature)
  console.log(`No PC takes it as an update until latest.json has the release key's signature of this text:\n${message}`)
