/** The page as it is now, built as it is shipped: before the program starts, and once before the tests. */
import { globSync, statSync, utimesSync } from 'node:fs'
import path from 'node:path'

const root = path.join(import.meta.dirname, '..')
const built = path.join(root, 'app/dist/page/index.html')
/** What the page is built from. Folders are among it, since their times tell of deleted files. */
const madeOf = ['*/src/**', 'app/vite.config.ts', 'node_modules/.package-lock.json', 'scripts/build-page.ts']

export default async () => {
  const { NODE_ENV = 'test', CORVESSA_WHATSAPP } = process.env
  const last = statSync(built, { throwIfNoEntry: false })?.mtimeMs ?? 0
  // By the time of the last change to the file on this disk: a copy may bring an older time of its own.
  const isOlder = (file: string) => (statSync(path.join(root, file), { throwIfNoEntry: false })?.ctimeMs ?? last) < last
  if (!CORVESSA_WHATSAPP && globSync(madeOf, { cwd: root }).every(isOlder)) return

  const begun = CORVESSA_WHATSAPP ? 0 : Date.now() / 1000 // a page with another number is not taken for the usual one
  process.env.NODE_ENV = 'production'
  const { build } = await import('vite')
  await build({ configFile: path.join(root, 'app/vite.config.ts'), logLevel: 'warn' })
  process.env.NODE_ENV = NODE_ENV
  utimesSync(built, begun, begun)
}
