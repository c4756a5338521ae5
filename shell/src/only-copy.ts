import { createHash } from 'node:crypto'
import { type FileHandle, writeFile } from 'node:fs/promises'
import net from 'node:net'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { holdFile } from './system.ts'

const windows = process.platform === 'win32' ? await import('./windows/dialogs.ts') : null

export interface OnlyCopy {
  /** Windows only: held open until this process ends. */
  lock: FileHandle | null
  /** To be called when this copy is about to end. One that is started now waits for that, and then runs. */
  leave(): void
}

/**
 * One copy of the program runs on a user data folder. The first listens on a local address made from the folder's path;
 * a later one connects there. The first answers "here", and the later one ends. While it is leaving, the first answers
 * nothing, and the later one waits until the place is free.
 */
export const becomeOnlyCopy = async (userData: string, secondStart: () => void): Promise<OnlyCopy | null> => {
  const name = `desktop-${createHash('sha256').update(userData).digest('hex').slice(0, 32)}`
  // Both kinds of address end with their process, also when it is killed.
  const address = windows ? `\\\\.\\pipe\\${name}` : `\0${name}`
  let leaving = false

  const listen = () =>
    new Promise<boolean>((resolve, reject) => {
      const server = net.createServer(socket => {
        socket.on('error', () => {})
        if (leaving) return
        socket.end('here')
        secondStart()
      })
      server.once('error', (error: NodeJS.ErrnoException) => {
        if (error.code === 'EADDRINUSE' || error.code === 'EACCES') resolve(false)
        else reject(error)
      })
      server.listen(address, () => resolve(true))
      server.unref()
    })
  const firstIsHere = () =>
    new Promise<boolean>(resolve => {
      windows?.yieldFront() // the first copy is to show its window now, not this one
      const socket = net.connect(address)
      socket.once('data', () => resolve(true))
      socket.once('close', () => resolve(false))
      socket.on('error', () => {})
    })

  for (;;) {
    const lock = windows ? await takeLock(path.join(userData, 'running')) : null
    if (lock !== 'taken' && (await listen()))
      return {
        lock,
        leave: () => {
          leaving = true
        },
      }
    if (lock !== 'taken') await lock?.close()
    if (await firstIsHere()) return null
    await wait(50)
  }
}

/** Not every Windows refuses a second listener on a pipe's name; each refuses a second holder of a file. */
const takeLock = async (file: string): Promise<FileHandle | 'taken'> => {
  try {
    await writeFile(file, '')
    return await holdFile(file)
  } catch (error) {
    if (error instanceof Error && 'code' in error && error.code === 'EBUSY') return 'taken'
    throw error
  }
}
