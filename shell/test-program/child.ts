import { joinMain } from '@corvessa/shell/child'

let ports = 0
const main = joinMain<string, string>({
  onMessage: (message, port) => {
    if (port) {
      const number = ++ports
      main.post(`port ${number} is open`)
      port.listen(
        (received: unknown) => port.post({ port: number, received }),
        () => main.post(`port ${number} has closed`),
      )
    } else if (message === 'end') {
      // More than the pipe takes at once: none of it may be lost by the exit.
      for (let left = 1_000; left > 0; left--) main.post(`${left} left ${'.'.repeat(1_000)}`)
      main.post('goodbye')
      void main.exit(7)
    }
  },
  onMainGone: () => console.log('child: main has gone'),
})
