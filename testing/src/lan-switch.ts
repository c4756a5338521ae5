/**
 * The PCs of a shop on one switch: each is a network namespace of this machine, with its own address, and shares its disk
 * and clock with the others. Only root on Linux can make them.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'

/** Debian's package "iproute2". */
const ip = (...args: string[]) => void execFileSync('/usr/sbin/ip', args, { stdio: ['ignore', 'ignore', 'pipe'] })

/** A test run that was killed leaves its PCs behind. */
const clearLeftovers = (): void => {
  const names = execFileSync('/usr/sbin/ip', ['netns', 'list'], { encoding: 'utf8' }).match(/^shop-\S+/gm) ?? []
  for (const name of names.filter(name => !existsSync(`/proc/${name.split('-')[1]}`))) {
    try {
      ip('netns', 'delete', name)
    } catch {
      // Another test run has just done it.
    }
  }
}

export const canHaveSwitch = (): boolean => {
  const name = `probe-${process.pid}`
  try {
    ip('netns', 'add', name)
    ip('netns', 'delete', name)
    return true
  } catch {
    return false
  }
}

export interface PcOnSwitch {
  address: string
  /** What to put before a command for it to run on this PC. */
  on: readonly [command: string, ...args: string[]]
  /** Opens a port on this machine that leads to one which answers only on the PC itself. */
  reach(port: number): Promise<number>
  /** Pulls the PC's network cable. */
  unplug(): void
  plug(): void
  /** Removes the network adapter, and brings it back with its old address. */
  resetAdapter(): void
}

let switches = 0

export const openSwitch = () => {
  clearLeftovers()
  const name = `shop-${process.pid}-${++switches}`
  const namespaces = [name]
  ip('netns', 'add', name)
  ip('-n', name, 'link', 'add', 'switch', 'type', 'bridge')
  ip('-n', name, 'link', 'set', 'switch', 'up')

  return {
    addPc: (): PcOnSwitch => {
      const number = namespaces.length
      const pc = `${name}-${number}`
      const port = `port${number}`
      const address = `10.47.0.${number}`
      ip('netns', 'add', pc)
      namespaces.push(pc)
      const giveAddress = () => {
        ip('-n', pc, 'address', 'add', `${address}/24`, 'dev', 'lan')
        ip('-n', pc, 'route', 'add', '224.0.0.0/4', 'dev', 'lan')
      }
      ip('-n', name, 'link', 'add', port, 'type', 'veth', 'peer', 'name', 'lan', 'netns', pc)
      ip('-n', name, 'link', 'set', port, 'master', 'switch', 'up')
      ip('-n', pc, 'link', 'set', 'lo', 'up')
      ip('-n', pc, 'link', 'set', 'lan', 'up')
      giveAddress()
      const on = ['/usr/sbin/ip', 'netns', 'exec', pc] as const
      // Windows gives a connection up about as soon; Linux would send into it for a quarter of an hour.
      execFileSync(on[0], [...on.slice(1), 'sh', '-c', 'echo 5 >/proc/sys/net/ipv4/tcp_retries2'])
      return {
        address,
        on,
        reach: async port => {
          const tunnel = `const there = net.connect(${port}, '127.0.0.1'); process.stdin.pipe(there).pipe(process.stdout)`
          const server = createServer(socket => {
            const [command, ...args] = on
            const { stdin, stdout } = spawn(command, [...args, process.execPath, '-e', tunnel], {
              stdio: ['pipe', 'pipe', 'ignore'],
            })
            for (const stream of [socket, stdin, stdout]) stream.on('error', () => socket.destroy())
            socket.pipe(stdin)
            stdout.pipe(socket)
          })
          server.listen(0, '127.0.0.1').unref()
          await once(server, 'listening')
          return (server.address() as AddressInfo).port
        },
        unplug: () => ip('-n', name, 'link', 'set', port, 'down'),
        plug: () => ip('-n', name, 'link', 'set', port, 'up'),
        resetAdapter: () => {
          ip('-n', pc, 'link', 'set', 'lan', 'down')
          ip('-n', pc, 'address', 'flush', 'dev', 'lan')
          ip('-n', pc, 'link', 'set', 'lan', 'up')
          giveAddress()
        },
      }
    },
    close: () => {
      for (const namespace of namespaces.splice(0)) ip('netns', 'delete', namespace)
    },
  }
}
