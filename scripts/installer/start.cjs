/**
 * The program file runs this at every start, also when the program starts it again as one of its own child processes:
 * then it has a pipe to its parent, and its file stands in the command line after switches that were meant for Node.js.
 */
const { enableCompileCache } = require('node:module')
const path = require('node:path')
const { pathToFileURL } = require('node:url')

enableCompileCache(path.join(__dirname, 'compiled')) // the next start is quicker, until an update replaces the folder

const child = process.connected === true
const at = child ? process.argv.findIndex((arg, index) => index > 1 && !arg.startsWith('--')) : 1
const file = child ? process.argv[at] : path.join(__dirname, 'app/src/main/main.js')
process.argv.splice(1, at, file)
void import(pathToFileURL(file))
