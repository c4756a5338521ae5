/**
 * The rules on which code may use which. A room offers what its package.json names under `exports`, and the arrows between
 * rooms point one way. The page runs in a browser: of all code that it reaches, nothing may need Node.js. It has floors, and
 * there the arrows point down. No arrows form a circle.
 */
import { globSync, readFileSync } from 'node:fs'
import { isBuiltin } from 'node:module'
import path from 'node:path'
import { parseSync, Visitor } from 'vite'

interface Room {
  /** The rooms whose code it may run. */
  uses: string[]
  /** The rooms of which it takes types only. */
  typesOf?: string[]
}

const rooms: Record<string, Room> = {
  'country-pack-ghana': { uses: [] },
  'domain-core': { uses: [], typesOf: ['country-pack-ghana'] },
  sync: { uses: ['domain-core'] },
  cloud: { uses: ['country-pack-ghana', 'domain-core', 'sync'] },
  receipt: { uses: [], typesOf: ['domain-core'] },
  shell: { uses: [] },
  app: { uses: ['country-pack-ghana', 'domain-core', 'sync', 'cloud', 'receipt', 'shell'] },
}
/** These are never shipped, and may use every room. So may tests and the walks for pictures, wherever they lie. */
const neverShipped = ['testing', 'bench', 'scripts']
const isTest = (file: string) => /\.(test|walk)\.tsx?$|^[^/]+\/test[^/]*\//.test(file)

const page = 'app/src/page/'
/** The lowest first. What lies on none of them, such as the page's first file, stands on top. */
const floors = ['kit', 'words', 'dialogs', 'screens', 'frame', 'start']

interface Import {
  from: string
  /** True for an import of types alone, which loads nothing when the program runs. */
  typeOnly: boolean
  line: number
}

export interface BrokenRule {
  file: string
  line: number
  says: string
}

export const findBrokenRules = (root: string): BrokenRule[] => {
  const files = globSync(`{${[...Object.keys(rooms), ...neverShipped].join()}}/**/*.{ts,tsx}`, {
    cwd: root,
    exclude: name => /^(node_modules|dist)$/.test(path.basename(name)),
  }).map(file => file.replaceAll(path.sep, '/'))
  const imports = new Map(files.map(file => [file, importsOf(path.join(root, file))]))
  const offered = new Map(
    globSync('*/package.json', { cwd: root }).map(file => [path.dirname(file), exportsOf(path.join(root, file))]),
  )
  return [
    ...checkRooms(imports, offered),
    ...checkPage(imports, offered),
    ...checkFloors(imports),
    ...checkCircles(imports),
  ]
}

const importsOf = (file: string): Import[] => {
  const source = readFileSync(file, 'utf8')
  const { module, program } = parseSync(file, source)
  const at = (start: number) => source.slice(0, start).split('\n').length
  const isType = (start: number) => /^(import|export)\s+type\b/.test(source.slice(start, start + 30))
  const types: Import[] = []
  if (/\bimport\('/.test(source))
    new Visitor({
      TSImportType: ({ source: { value }, start }) => void types.push({ from: value, typeOnly: true, line: at(start) }),
    }).visit(program)
  return [
    ...module.staticImports.map(({ start, moduleRequest }) => ({
      from: moduleRequest.value,
      typeOnly: isType(start),
      line: at(start),
    })),
    ...module.staticExports.flatMap(({ start, entries }) => {
      const from = entries[0]?.moduleRequest?.value
      return from === undefined ? [] : [{ from, typeOnly: isType(start), line: at(start) }]
    }),
    ...module.dynamicImports.flatMap(({ start, moduleRequest }) => {
      const literal = /^['"`]([^'"`$]+)['"`]$/.exec(source.slice(moduleRequest.start, moduleRequest.end))?.[1]
      return literal === undefined ? [] : [{ from: literal, typeOnly: false, line: at(start) }]
    }),
    ...types,
  ]
}

type Exports = Record<string, string>
const exportsOf = (packageFile: string): Exports => {
  const { exports = {} }: { exports?: Exports } = JSON.parse(readFileSync(packageFile, 'utf8'))
  return exports
}

const roomOf = (file: string) => file.split('/')[0] ?? ''

/** For an import of one of our own rooms: the room, and the name that it must have under `exports`. */
const ownPackage = (from: string) => {
  const [, room, rest] = /^@corvessa\/([^/]+)(.*)$/.exec(from) ?? []
  return room === undefined ? null : { room, name: `.${rest}` }
}

const checkRooms = (imports: Map<string, Import[]>, offered: Map<string, Exports>): BrokenRule[] => {
  const broken: BrokenRule[] = []
  for (const [file, list] of imports) {
    const here = roomOf(file)
    const { uses = [], typesOf = [] } = rooms[here] ?? {}
    for (const { from, typeOnly, line } of list) {
      const say = (says: string) => void broken.push({ file, line, says })
      if (from.startsWith('.')) {
        const target = path.posix.join(path.posix.dirname(file), from)
        if (roomOf(target) !== here)
          say(`${from} leaves the room ${here}: import what @corvessa/${roomOf(target)} offers`)
        continue
      }
      const own = ownPackage(from)
      if (!own) continue
      if (!offered.get(own.room)?.[own.name]) say(`${own.room}/package.json offers no ${from}`)
      if (own.room === here || neverShipped.includes(here) || isTest(file) || uses.includes(own.room)) continue
      if (!typesOf.includes(own.room)) say(`${here} may not use ${own.room}`)
      else if (!typeOnly) say(`${here} may take only types from ${own.room}: write "import type"`)
    }
  }
  return broken
}

const checkPage = (imports: Map<string, Import[]>, offered: Map<string, Exports>): BrokenRule[] => {
  const broken: BrokenRule[] = []
  const reachedBy = new Map<string, string | null>()
  const waiting = [...imports.keys()].filter(file => file.startsWith(page) && !isTest(file))
  for (const file of waiting) reachedBy.set(file, null)
  for (const file of waiting) {
    for (const { from, typeOnly, line } of imports.get(file) ?? []) {
      if (typeOnly) continue
      if (isBuiltin(from)) {
        const way: string[] = []
        for (let step = reachedBy.get(file); step; step = reachedBy.get(step)) way.push(step)
        const via = way.length > 0 ? `, and the page runs this file by way of ${way.join(', ')}` : ''
        broken.push({ file, line, says: `${from} is not there in the page${via}` })
      }
      const own = ownPackage(from)
      const target = own
        ? path.posix.join(own.room, offered.get(own.room)?.[own.name] ?? '')
        : path.posix.join(path.posix.dirname(file), from)
      if (!imports.has(target) || reachedBy.has(target)) continue
      reachedBy.set(target, file)
      waiting.push(target)
    }
  }
  return broken
}

/** The folders in which a file of the page lies, from its floor to its screen at most: screens/<tab>/<screen>/. */
const placeInPage = (file: string) => file.slice(page.length).split('/').slice(0, -1).slice(0, 3)

const checkFloors = (imports: Map<string, Import[]>): BrokenRule[] => {
  const broken: BrokenRule[] = []
  const heightOf = (floor = '') => (floors.includes(floor) ? floors.indexOf(floor) : floors.length)
  for (const [file, list] of imports) {
    if (!file.startsWith(page) || isTest(file)) continue
    const here = placeInPage(file)
    for (const { from, line } of list) {
      const say = (says: string) => void broken.push({ file, line, says: `${from} ${says}` })
      const target = path.posix.join(path.posix.dirname(file), from)
      if (!from.startsWith('.') || !target.startsWith(page)) continue
      const there = placeInPage(target)
      const height = heightOf(there[0]) - heightOf(here[0])
      if (height > 0) say(`lies above ${here[0]}: move down what both need`)
      else if (height === 0 && here[0] === 'screens' && there.some((folder, at) => folder !== here[at]))
        say('belongs to another screen: what both need lies in the folder around both')
    }
  }
  return broken
}

/** On the page, types count too: a circle of them would hide the next one. Elsewhere a part may take its types from its whole. */
const checkCircles = (imports: Map<string, Import[]>): BrokenRule[] => {
  const broken: BrokenRule[] = []
  const done = new Set<string>()
  const follow = (file: string, way: string[]) => {
    if (done.has(file)) return
    for (const { from, typeOnly, line } of imports.get(file) ?? []) {
      const target = path.posix.join(path.posix.dirname(file), from)
      if (!from.startsWith('.') || (typeOnly && !file.startsWith(page))) continue
      const circle = way.slice(way.indexOf(target))
      if (way.includes(target)) broken.push({ file, line, says: `${from} closes a circle: ${circle.join(', ')}` })
      else follow(target, [...way, target])
    }
    done.add(file)
  }
  for (const file of [...imports.keys()].toSorted()) follow(file, [file])
  return broken
}
