import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { CloudClient } from './cloud-client.ts'

/** A certificate for "localhost", valid from 2020 to 2120. */
const cert = `-----BEGIN CERTIFICATE-----
MIIBYDCCAQegAwIBAgIBATAKBggqhkjOPQQDAjAUMRIwEAYDVQQDDAlsb2NhbGhv
c3QwIBcNMjAwMTAxMDAwMDAwWhgPMjEyMDAxMDEwMDAwMDBaMBQxEjAQBgNVBAMM
CWxvY2FsaG9zdDBZMBMGByqGSM49AgEGCCqGSM49AwEHA0IABEZ+SkMjScnubH7J
W+6g8OjCLGGlqQrgQzbtyg3WcH3uUgy8SJLMxd3RQTlMK4kV4efTl6Gztr6ekORV
nNAbYa2jSDBGMA8GA1UdEwEB/wQFMAMBAf8wHQYDVR0OBBYEFEMRX/7/NlCjb71b
929/VYJY8524MBQGA1UdEQQNMAuCCWxvY2FsaG9zdDAKBggqhkjOPQQDAgNHADBE
AiAp0K2byyjSaglPm4SQt/k4Tujgi6VvA95VhBQuOnwSNgIgJhA8X7LH84KtnKYO
1itM65piE6C2GaEMuoeDZo0LJjU=
-----END CERTIFICATE-----`
/** One with the same key, valid from 2090 on. To a PC whose date is years behind, every certificate looks like that. */
const laterCert = `-----BEGIN CERTIFICATE-----
MIIBUDCB+KADAgECAgEBMAoGCCqGSM49BAMCMBQxEjAQBgNVBAMMCWxvY2FsaG9z
dDAiGA8yMDkwMDEwMTAwMDAwMFoYDzIxMjAwMTAxMDAwMDAwWjAUMRIwEAYDVQQD
DAlsb2NhbGhvc3QwWTATBgcqhkjOPQIBBggqhkjOPQMBBwNCAARGfkpDI0nJ7mx+
yVvuoPDowixhpakK4EM27coN1nB97lIMvEiSzMXd0UE5TCuJFeHn05ehs7a+npDk
VZzQG2GtozcwNTAUBgNVHREEDTALgglsb2NhbGhvc3QwHQYDVR0OBBYEFEMRX/7/
NlCjb71b929/VYJY8524MAoGCCqGSM49BAMCA0cAMEQCIHrrPOczwDVxDTY1xjwP
r11vPGNOfhkJJzLXeZ36LYXsAiB5NqPo8RhZ3ZGYcLHj3GF+INcITUj66BMKriwG
s4LAgQ==
-----END CERTIFICATE-----`
const key = `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgFYBiqaOFWzUF03Wb
eXD36gv/Q5H5wCeZR2pdCOItGiWhRANCAARGfkpDI0nJ7mx+yVvuoPDowixhpakK
4EM27coN1nB97lIMvEiSzMXd0UE5TCuJFeHn05ehs7a+npDkVZzQG2Gt
-----END PRIVATE KEY-----`

test('an antivirus program that signs for the cloud is believed where the system trusts it, for that name only', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'roots-'))
  const file = path.join(folder, 'roots.pem')
  writeFileSync(file, cert)
  process.env.SSL_CERT_FILE = file // where Linux has its roots
  const server = createServer({ cert, key }, (_, response) =>
    response.writeHead(200, { 'content-type': 'application/json' }).end('{"challenge":"c"}'),
  )
  await new Promise<void>(resolve => server.listen(0, resolve))
  onTestFinished(() => {
    delete process.env.SSL_CERT_FILE
    server.closeAllConnections()
    server.close()
    rmSync(folder, { recursive: true })
  })
  const { port } = server.address() as AddressInfo
  const challenge = (host: string) => new CloudClient({ baseUrl: `https://${host}:${port}` }).challenge()
  expect(await challenge('localhost')).toBe('c')
  await expect(challenge('127.0.0.1')).rejects.toMatchObject({ failure: { code: 'offline' } })
})

test('a PC whose date is years back is told so, and not to look at its internet connection', async () => {
  const server = createServer({ cert: laterCert, key }, (_, response) => response.end())
  await new Promise<void>(resolve => server.listen(0, resolve))
  onTestFinished(() => void server.close())
  const { port } = server.address() as AddressInfo
  const cloud = new CloudClient({ baseUrl: `https://localhost:${port}` })
  await expect(cloud.challenge()).rejects.toMatchObject({ failure: { code: 'offline', wrongDate: true } })
})
