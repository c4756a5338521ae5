import { joinMain } from '@corvessa/shell/child'

let ports = 0
const main = joinMain<string, string>({
  onMessage: (message, port) => {
    if (port) {
      const number = ++ports
      port.listen(
        (received: unknown) => port.post({ port: number, received }),
        () => main.post(`port ${number} closed`),
      )
    } else if (message === 'end') {
      for (let left = 1_000; left > 0; left--) main.post(`${left} left`)
      void main.exit(7)
    }
  },
  onMainGone: () => console.log('child: main has gone'),
})
