/** The page as it is now, built as it is shipped: before the program starts, and once before the tests. */
import path from 'node:path'
import { build } from 'vite'

export default async () => {
  const { NODE_ENV = 'test' } = process.env
  process.env.NODE_ENV = 'production'
  await build({ configFile: path.join(import.meta.dirname, '../app/vite.config.ts'), logLevel: 'warn' })
  process.env.NODE_ENV = NODE_ENV
}
