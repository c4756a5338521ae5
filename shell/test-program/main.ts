/** A small program on the shell, which the tests start and drive. What it sees happen it writes to its console. */
import path from 'node:path'
import { mock } from 'node:test'
import { type Child, openDesktop } from '@corvessa/shell'

const here = import.meta.dirname
/**
 * The 3 stands for the two dashes and the equals sign: "--page=" is 4 + 3 = 7 characters long.
 * Undefined when the switch is missing.
 */
const switchValue = (name: string) => process.argv.find(arg => arg.startsWith(`--${name}=`))?.slice(name.length + 3)
const say = (line: string) => console.log(`main: ${line}`)

const desktop = openDesktop({
  name: 'Shell test',
  id: 'test.shell',
  folder: path.join(here, '..'),
  userData: switchValue('user-data-dir'),
  dialogAnswer: path.join(switchValue('user-data-dir') ?? here, 'answer'),
})

const anHourLater = process.argv.includes('--an-hour-later')
// Comes before `start`, so that timers set from there on follow the mocked clock, which `start`
// moves on by 3,600,000 ms once the window is open.
if (anHourLater) mock.timers.enable()

const start = async () => {
  const child: Child<string> = desktop.startChild({
    name: 'Shell test child',
    file: path.join(here, 'child.ts'),
    semiSpaceMiB: 16,
    // Leaves out the thousand filler lines that the child posts before its "goodbye".
    onMessage: (message: string) => {
      if (!message.includes(' left ')) say(`the child says ${message}`)
    },
    onExit: code => {
      say(`the child ended with ${code}`)
      desktop.exit(0)
    },
  })
  // Answers "hold" and leaves the end to the child: it posts its last lines and exits, and
  // `onExit` then ends the program.
  desktop.onQuit(() => {
    say('asks the child to end')
    child.post('end')
    return 'hold'
  })
  const window = await desktop.openWindow({
    title: 'Shell test',
    opening: 'Opening…',
    icon: path.join(here, 'icon.png'),
    background: '#f4f5f2',
    page: path.join(here, switchValue('page') ?? 'page'),
    hidden: process.argv.includes('--hidden') ? { width: 1024, height: 640 } : undefined,
    debugPort: process.argv.includes('--debug-port'),
    // Sets `window.port`, which page.js awaits. The name "child" has to be the one given to
    // `givePort` below.
    bridge: shell => {
      Object.assign(window, { ask: shell.call, port: shell.port('child') })
    },
    calls: {
      version: () => desktop.version,
      fail: () => {
        throw new Error('This is why')
      },
      copy: text => desktop.copyText(String(text)),
      chooseFile: () =>
        desktop.askForFile({
          mode: 'open',
          title: 'Choose',
          kind: 'Texts',
          extension: 'txt',
          name: '',
          replaces: name => name,
        }),
      relaunch: () => {
        desktop.relaunchAfterExit()
        desktop.quit()
      },
      // Put off until the handler has returned, so that the reload doesn't start within the call
      // that asked for it.
      reload: () => void setImmediate(() => window.reload()),
    },
    // A load gets a channel of its own, with one end for the child and the other for the page. The
    // child numbers the ports as they arrive.
    onLoad: opened => {
      const [childEnd, pageEnd] = desktop.channel()
      child.post('port', childEnd)
      opened.givePort('child', pageEnd)
    },
  })
  say('the window is open')
  if (anHourLater) mock.timers.tick(3_600_000)
  secondStart = () => void window.focus().then(() => say('came to the front'))
}

/**
 * Does nothing until the window is open. The arrow function below looks the variable up when it is
 * called; passing `secondStart` itself would hand over this empty function for good.
 */
let secondStart = () => {}
if (await desktop.becomeOnlyCopy(() => secondStart())) await start()
else say('another copy runs')
