/**
 * A screen of its own, with a keyboard and a mouse: what is pressed there reaches the browser before the page, as at a
 * counter. A hidden window has none of that, and a test driver's keys go to the page alone.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'

/** Debian's packages "xvfb" and "xdotool". */
const programs = ['/usr/bin/Xvfb', '/usr/bin/xdotool']
export const canHaveScreen = (): boolean => programs.every(program => existsSync(program))

export interface Screen {
  /** What a program needs in its environment to show its window here. */
  env: NodeJS.ProcessEnv
  /** Keyboard and mouse, in the words of `xdotool`. */
  do(...actions: string[]): void
  stop(): Promise<void>
}

export const openScreen = async (): Promise<Screen> => {
  const screen = spawn('/usr/bin/Xvfb', ['-displayfd', '3', '-screen', '0', '1366x768x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  const [number] = await once(screen.stdio[3]!, 'data')
  const env = { ...process.env, DISPLAY: `:${String(number).trim()}` }
  return {
    env,
    do: (...actions) => void execFileSync('/usr/bin/xdotool', actions, { env, stdio: ['ignore', 'ignore', 'pipe'] }),
    stop: async () => {
      screen.kill()
      await once(screen, 'exit')
    },
  }
}
