/** A feed of updates, and the machine that signs the releases. */
import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { type ReleaseRecord, releaseMessage } from '../src/main/updates/release.ts'
import type { UpdateFile } from '../src/main/updates/updater.ts'

export const openReleaseKey = () => {
  const { privateKey, publicKey } = generateKeyPairSync('ed25519')
  return {
    publicKey: publicKey.export({ format: 'der', type: 'spki' }).toString('base64'),
    signed: (record: ReleaseRecord) => sign(null, Buffer.from(releaseMessage(record)), privateKey).toString('base64'),
  }
}

type Answer = (response: ServerResponse) => void

export const openReleaseFeed = async () => {
  const key = openReleaseKey()
  const answers = new Map<string, Answer>()
  const asked: { path: string; headers: IncomingHttpHeaders }[] = []
  const json =
    (value: unknown): Answer =>
    response =>
      response.setHeader('content-type', 'application/json').end(JSON.stringify(value))
  const server = createServer(({ url = '', headers }, response) => {
    asked.push({ path: url, headers })
    const answer = answers.get(url)
    if (answer) answer(response)
    else response.writeHead(404).end()
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const at = (name: string) => `/api/devices/update/${name}`

  return {
    url,
    key,
    asked,
    answer: (name: string, answer: Answer) => answers.set(at(name), answer),
    /** Offers a release whose installer is these bytes; `changes` spoil what the feed says of it. */
    offer: (version: string, installer: Buffer, changes: Partial<UpdateFile> = {}) => {
      const sha512 = createHash('sha512').update(installer).digest('base64')
      const signature = key.signed({ version, channel: 'latest', sha512, size: installer.length })
      const file = { url: `Corvessa%20Setup%20${version}.exe`, sha512, signature, ...changes }
      answers.set(at('latest.json'), json({ version, files: [file] }))
      answers.set(at(file.url), response => response.setHeader('content-length', installer.length).end(installer))
      return file
    },
    offerFiles: (version: string, files: UpdateFile[]) => answers.set(at('latest.json'), json({ version, files })),
    close: () =>
      new Promise<void>(resolve => {
        server.close(() => resolve())
        server.closeAllConnections()
      }),
  }
}

export type ReleaseFeed = Awaited<ReturnType<typeof openReleaseFeed>>
