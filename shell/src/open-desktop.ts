/*
 * Assembles the one object through which a program uses the shell: its paths, secrets, child
 * processes, window, dialogs and printing. The methods share the state held in `openDesktop`: the
 * channels, the living children, the window, the hold on the user data folder and how far quitting
 * has come. A signal and the window's end both lead to `quit`, which asks the program's decision.
 * It then either goes on to `exit` or leaves the process running until `exit` is called.
 */
import { spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { openChannels } from './channels.ts'
import { startChild } from './children.ts'
import type { Child, Desktop, DesktopOptions } from './desktop.ts'
import { askForFile, errorBox, openLink, takeAnswer } from './dialogs.ts'
import { becomeOnlyCopy, type OnlyCopy } from './only-copy.ts'
import { findPaths } from './paths.ts'
import { printPage } from './print-page.ts'
import { openSealer } from './sealer.ts'
import { type OpenWindow, openWindow } from './window.ts'

const windows = process.platform === 'win32' ? await import('./windows/dialogs.ts') : null

/** An installed build brings its own copy of Node.js, which bears the program's name. */
const isPackaged = () => path.parse(process.execPath).name.toLowerCase() !== 'node'

const versionOf = (folder: string): string => {
  const { version }: { version: string } = JSON.parse(readFileSync(path.join(folder, 'package.json'), 'utf8'))
  return version
}

export const openDesktop = ({ name, id, folder, userData, dialogAnswer }: DesktopOptions): Desktop => {
  const packaged = isPackaged()
  const found = findPaths({ name, folder, packaged })
  // Only a development run may choose its folder. It is made absolute because the address of the
  // only copy is hashed from this text.
  const paths = packaged || userData === undefined ? found : { ...found, userData: path.resolve(userData) }
  windows?.takeAppId(id)

  const channels = openChannels()
  const children = new Set<Child<never>>()
  let window: OpenWindow | null = null
  let onlyCopy: OnlyCopy | null = null
  let decideQuit = (): 'go on' | 'hold' => 'go on'
  let relaunch = false
  let held = false

  const quit = () => {
    // Comes before the decision: while the program holds the quit to finish its work, a copy
    // started now waits, and isn't told that the first is here.
    onlyCopy?.leave()
    if (decideQuit() === 'go on') exit(0)
    // Reached only on "hold", since `exit` never returns.
    held = true
  }
  /**
   * Quits, unless that has begun already. A signal from a terminal ends the browser too, and its end is no second wish to quit.
   */
  const quitUnlessHeld = () => {
    if (!held) quit()
  }
  /** Ends this process and its children. The browser then ends by itself. */
  const exit = (code: number): never => {
    onlyCopy?.leave() // a copy that is started now, as by a relaunch, waits for this one's end
    for (const child of children) child.kill()
    if (relaunch) {
      const { execPath, execArgv, argv } = process
      // With `node --flag main.js x`, development passes on `--flag`, the script and `x`; an
      // installed program gets only `x`.
      const args = packaged ? argv.slice(2) : [...execArgv, ...argv.slice(1)] // an installed program finds its own script
      spawn(execPath, args, { detached: true, stdio: 'ignore' }).unref()
    }
    process.exit(code)
  }
  // A listener takes the place of Node's own ending at these signals, so a second Ctrl+C doesn't
  // cut a held quit short.
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, quitUnlessHeld)

  return {
    name,
    version: versionOf(folder),
    packaged,
    args: process.argv.slice(2),
    paths,
    sealer: openSealer({ packaged, userData: paths.userData }),

    becomeOnlyCopy: async secondStart => {
      // The folder must exist first: on Windows the lock file is written into it.
      await mkdir(paths.userData, { recursive: true })
      onlyCopy = await becomeOnlyCopy(paths.userData, secondStart)
      return onlyCopy !== null
    },

    startChild: options => {
      const child = startChild<never, never>(
        {
          ...options,
          onExit: code => {
            // Leaves only living children in the set for `exit` to kill.
            children.delete(child)
            options.onExit(code)
          },
        },
        channels,
      )
      children.add(child)
      return child
    },
    channel: channels.create,
    openWindow: async options => {
      const opened = await openWindow(
        { ...options, debugPort: options.debugPort && !packaged },
        {
          channels,
          profile: path.join(paths.userData, 'window'),
          log: line => console.error(line),
          closing: () => onlyCopy?.leave(),
        },
      )
      window = opened
      void opened.closed.then(why => {
        console.log(`main: ${why}`)
        quitUnlessHeld()
      })
      return opened
    },

    errorBox,
    askForFile: question =>
      dialogAnswer !== undefined && !packaged ? takeAnswer(dialogAnswer) : askForFile(question, paths.documents),
    copyText: async text => {
      if (!window) throw new Error('There is no window to copy from')
      await window.copyText(text)
    },
    openLink,
    printPage,

    onQuit: decide => {
      decideQuit = decide
    },
    quit,
    exit,
    // Only sets a mark; the new process is started by `exit`, after the children have been killed.
    relaunchAfterExit: () => {
      relaunch = true
    },
  }
}
