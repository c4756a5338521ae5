/** Embedded in the program file, where it can load nothing but Node.js itself: the rest begins beside it. */
const { createRequire } = require('node:module')
const path = require('node:path')

const start = path.join(path.dirname(process.execPath), 'resources', 'start.cjs')
createRequire(start)(start)
