import { fork } from 'node:child_process'
import path from 'node:path'
import type { Channels, Holder } from './channels.ts'
import type { FromChild, ToChild } from './child-messages.ts'
import type { Child, ChildOptions } from './desktop.ts'

/** Starts a child process, whose output goes to main's console. */
export const startChild = <ToProgram, FromProgram>(
  { name, file, semiSpaceMiB, onMessage, onExit }: ChildOptions<FromProgram>,
  channels: Channels,
): Child<ToProgram> => {
  const tuning = semiSpaceMiB === undefined ? [] : [`--max-semi-space-size=${semiSpaceMiB}`]
  const program = file.replace(/\.ts$/, path.extname(import.meta.filename)) // as shipped, all of it is JavaScript
  const child = fork(program, [], { serialization: 'advanced', execArgv: [`--title=${name}`, ...tuning] })
  const send = (message: ToChild) => {
    if (child.connected) child.send(message, () => {}) // a child that has gone tells it by its exit
  }
  const holder: Holder = { deliver: (port, text) => send({ kind: 'port', port, text }) }

  child.on('message', (received: FromChild) => {
    if (received.kind === 'port') channels.relay(holder, received.port, received.text)
    else onMessage(received.message as FromProgram) // both are of one build
  })
  // What the child said last may arrive after its end: the exit is told once the pipe is empty too.
  const exited = new Promise<number>(resolve => {
    child.once('exit', code => resolve(code ?? 1))
    child.once('error', error => {
      console.error(`${name} couldn't be started: ${error.message}`)
      resolve(1)
    })
  })
  const emptied = new Promise<void>(resolve => {
    child.once('disconnect', resolve)
    child.once('error', () => resolve())
  })
  void Promise.all([exited, emptied]).then(([code]) => {
    channels.drop(holder)
    onExit(code)
  })

  return {
    post: (message, end) => {
      if (end) channels.give(end, holder, port => send({ kind: 'main', message, port }))
      else send({ kind: 'main', message, port: null })
    },
    kill: () => void child.kill('SIGKILL'),
  }
}
