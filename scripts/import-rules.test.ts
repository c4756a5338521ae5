import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { findBrokenRules } from './import-rules.ts'

const root = mkdtempSync(path.join(tmpdir(), 'rooms-'))
afterEach(() => rmSync(root, { recursive: true, force: true }))

const house = (files: Record<string, string>) => {
  for (const [file, text] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(root, file)), { recursive: true })
    writeFileSync(path.join(root, file), text)
  }
}
const offering = (name: string, file = './src/index.ts') => JSON.stringify({ exports: { [name]: file } })

const allowed: Record<string, string> = {
  'domain-core/package.json': offering('.'),
  'domain-core/src/index.ts': "import type { Pack } from '@corvessa/country-pack-ghana'\nexport * from './rules.ts'",
  'domain-core/src/rules.ts': 'export const rule = 1',
  'domain-core/src/rules.test.ts': "import { open } from '@corvessa/testing'",
  'country-pack-ghana/package.json': offering('.'),
  'testing/package.json': offering('.'),
  'shell/package.json': offering('./page', './src/page.ts'),
  'shell/src/page.ts': "import 'node:fs'",
  'app/src/page/main.tsx':
    "import type { Shell } from '@corvessa/shell/page'\nimport { rule } from '@corvessa/domain-core'",
  'app/src/page/frame/tabs.ts': "import '../screens/sale/receipts/list.tsx'",
  'app/src/page/screens/sale/receipts/list.tsx':
    "import '../../../kit/keys.ts'\nimport '../../navigation.ts'\nimport '../lines.css'",
}

test.each([
  ['a house in order', {}, []],
  [
    'a file that another room does not offer',
    {
      'app/src/main/main.ts':
        "import 'a'\nexport * from '@corvessa/domain-core/src/rules.ts'\nimport('../../../shell/src/page.ts')",
    },
    [
      'app/src/main/main.ts:2 domain-core/package.json offers no @corvessa/domain-core/src/rules.ts',
      'app/src/main/main.ts:3 ../../../shell/src/page.ts leaves the room app: import what @corvessa/shell offers',
    ],
  ],
  [
    'an arrow the wrong way, and more than types',
    {
      'shell/src/window.ts': "let core: import('@corvessa/domain-core').Core",
      'domain-core/src/levies.ts': "import { type Pack } from '@corvessa/country-pack-ghana'",
    },
    [
      'shell/src/window.ts:1 shell may not use domain-core',
      'domain-core/src/levies.ts:1 domain-core may take only types from country-pack-ghana: write "import type"',
    ],
  ],
  [
    'Node.js reached by the page',
    { 'domain-core/src/rules.ts': "import type { A } from 'node:os'\nimport { hash } from 'node:crypto'" },
    [
      'domain-core/src/rules.ts:2 node:crypto is not there in the page, and the page runs this file by way of domain-core/src/index.ts, app/src/page/main.tsx',
    ],
  ],
  [
    'on the page an arrow up, and one from screen to screen',
    {
      'app/src/page/kit/keys.ts': "import type { Tab } from '../screens/navigation.ts'",
      'app/src/page/screens/sale/lines.ts': "import './receipts/list.tsx'",
      'app/src/page/screens/till/till/payouts.tsx': "import '../../sale/lines.css'",
    },
    [
      'app/src/page/kit/keys.ts:1 ../screens/navigation.ts lies above kit: move down what both need',
      'app/src/page/screens/sale/lines.ts:1 ./receipts/list.tsx belongs to another screen: what both need lies in the folder around both',
      'app/src/page/screens/till/till/payouts.tsx:1 ../../sale/lines.css belongs to another screen: what both need lies in the folder around both',
    ],
  ],
  [
    'a circle, on the page also of types alone',
    {
      'app/src/page/screens/navigation.ts': "import type { Tab } from './tabs.ts'",
      'app/src/page/screens/tabs.ts': "import './navigation.ts'",
      'shell/src/page.ts': "import type { A } from './window.ts'",
      'shell/src/window.ts': "import './page.ts'\nimport './tray.ts'",
      'shell/src/tray.ts': "import './window.ts'",
    },
    [
      'app/src/page/screens/tabs.ts:1 ./navigation.ts closes a circle: app/src/page/screens/navigation.ts, app/src/page/screens/tabs.ts',
      'shell/src/window.ts:2 ./tray.ts closes a circle: shell/src/tray.ts, shell/src/window.ts',
    ],
  ],
])('import rules: %s', (_, changed, broken) => {
  house({ ...allowed, ...changed })
  const found = findBrokenRules(root).map(({ file, line, says }) => `${file}:${line} ${says}`)
  expect(found.toSorted()).toEqual(broken.toSorted())
})
