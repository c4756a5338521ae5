/** The page as it is now, built as it is shipped: before the program starts, and once before the tests. */
import { existsSync, globSync, statSync, utimesSync } from 'node:fs'
import path from 'node:path'

const root = path.join(import.meta.dirname, '..')
const built = path.join(root, 'app/dist/page/index.html')
/** Folders are among them: their times tell of files that have gone. */
const madeOf = ['*/src/**', 'app/vite.config.ts', 'node_modules/.package-lock.json', 'scripts/build-page.ts']

const changedAt = (file: string): number => statSync(path.join(root, file)).mtimeMs

export default async () => {
  const { NODE_ENV = 'test', CORVESSA_WHATSAPP } = process.env
  const last = existsSync(built) ? statSync(built).mtimeMs : 0
  if (!CORVESSA_WHATSAPP && globSync(madeOf, { cwd: root }).every(file => changedAt(file) < last)) return

  const begun = CORVESSA_WHATSAPP ? 0 : Date.now() / 1000 // a page with another number is not taken for the usual one
  process.env.NODE_ENV = 'production'
  const { build } = await import('vite')
  await build({ configFile: path.join(root, 'app/vite.config.ts'), logLevel: 'warn' })
  process.env.NODE_ENV = NODE_ENV
  utimesSync(built, begun, begun)
}
