/** Once before the tests: those that run the program find the page as it is now, built as it is shipped. */
import path from 'node:path'
import { build } from 'vite'

export default async () => {
  const { NODE_ENV = 'test' } = process.env
  process.env.NODE_ENV = 'production'
  await build({ configFile: path.join(import.meta.dirname, '../app/vite.config.ts'), logLevel: 'warn' })
  process.env.NODE_ENV = NODE_ENV
}
