import { createInterface } from 'node:readline'
import { openCloud, SIGNUP } from './cloud/stand-in-cloud.ts'

/** `npm run cloud`: a cloud on this machine for trying the program with, on the port given or always the same. */
const [port = '47480'] = process.argv.slice(2)
const cloud = await openCloud({ port: Number(port) })
await cloud.signUp()

console.log(`A cloud for trying things out runs on ${cloud.url}. It forgets everything when it ends.

In another terminal start a new PC, and a second one in a folder of its own:

    npm start -- --cloud-url=${cloud.url} --user-data-dir=/tmp/counter-1

Sign up there, or sign in as the owner of ${SIGNUP.pharmacyName}: ${SIGNUP.email}, password "${SIGNUP.password}",
PIN ${SIGNUP.pin}.

When a PC shows a pairing code, type it here, and after it, if you like, what to call the PC. Ctrl+C ends the cloud.
`)

for await (const line of createInterface({ input: process.stdin })) {
  const [, code = '', name = ''] = /^\s*(\w{4}[-\s]?\w{4})\b(.*)$/.exec(line) ?? []
  if (line.trim() === '') continue
  try {
    // Whoever signed up here by themselves wants the next PC in their own pharmacy.
    const pharmacy = cloud.accounts.pharmacies.findLast(({ pcs }) => pcs.length > 0)
    const { receiptPrefix } = cloud.approve(code, name.trim() || null, pharmacy)
    console.log(`It joins ${pharmacy?.name ?? SIGNUP.pharmacyName} as ${receiptPrefix}.`)
  } catch {
    console.log('No PC shows this code, or not any more.')
  }
}
