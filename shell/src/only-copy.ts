import { createHash } from 'node:crypto'
import net from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'

const windows = process.platform === 'win32' ? await import('./windows/dialogs.ts') : null

export interface OnlyCopy {
  /** This copy is about to end: one that is started now waits for that, and then runs. */
  leave(): void
}

/**
 * One copy of the program runs on a user data folder. The first listens on a local address made from the folder's path;
 * a later one connects there. The first answers "here", and the later one ends. While it is leaving, the first answers
 * nothing, and the later one waits until the address is free.
 */
export const becomeOnlyCopy = async (userData: string, secondStart: () => void): Promise<OnlyCopy | null> => {
  const name = `desktop-${createHash('sha256').update(userData).digest('hex').slice(0, 32)}`
  // Both kinds of address end with their process, also when it is killed.
  const address = process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : `\0${name}`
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

  while (!(await listen())) {
    if (await firstIsHere()) return null
    await wait(50)
  }
  return {
    leave: () => {
      leaving = true
    },
  }
}
