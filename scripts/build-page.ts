/** Once before the tests: those that run the program find the page as it is now. */
import path from 'node:path'
import { build } from 'vite'

export default async () => {
  await build({ configFile: path.join(import.meta.dirname, '../app/vite.config.ts'), logLevel: 'warn' })
}
