/** The program's own code as it is shipped: JavaScript, each process one file, with all that it needs but the native parts. */
import { cpSync, mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { build, type Plugin } from 'vite'
import buildPage from '../build-page.ts'

const root = path.join(import.meta.dirname, '../..')
const source = path.join(root, 'app/src')
/** Packages that load native code from their own folders. */
const NATIVE = ['better-sqlite3-multiple-ciphers', 'koffi']

/** `into` becomes what `app/` is to a run from the sources. */
export const buildProgramCode = async (
  into: string,
  version: string,
  releaseKeys: readonly string[],
): Promise<void> => {
  await build({
    configFile: false,
    root,
    logLevel: 'warn',
    plugins: [withReleaseKeys(releaseKeys)],
    ssr: { noExternal: true, external: NATIVE },
    build: {
      ssr: true,
      outDir: path.join(into, 'src'),
      target: 'node22',
      minify: false,
      rolldownOptions: {
        input: {
          ...Object.fromEntries(['main/main', 'writer/writer', 'lan/lan'].map(name => [name, `${source}/${name}.ts`])),
          // Beside the writer's one file, which starts them.
          'writer/proving-thread': `${source}/writer/backups/proving-thread.ts`,
          'writer/reading-process': `${source}/writer/opening-import/reading-process.ts`,
        },
        output: { entryFileNames: '[name].js', chunkFileNames: 'parts/[name].js' },
      },
    },
  })
  await buildPage()
  cpSync(path.join(root, 'app/dist/page'), path.join(into, 'dist/page'), { recursive: true })
  cpSync(path.join(source, 'main/icon.png'), path.join(into, 'src/main/icon.png'))
  mkdirSync(into, { recursive: true })
  writeFileSync(path.join(into, 'package.json'), JSON.stringify({ name: 'corvessa', version, type: 'module' }))
}

/** Puts in the keys of the releases that the program takes as updates. The sources have none. */
const withReleaseKeys = (keys: readonly string[]): Plugin => ({
  name: 'release-keys',
  load: id => (id.endsWith('/updates/release-keys.ts') ? `export const RELEASE_KEYS = ${JSON.stringify(keys)}` : null),
})
