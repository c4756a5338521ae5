import type { PageShell } from './page.ts'

export interface DesktopOptions {
  /** The application's name, also that of its data folder. */
  name: string
  /** A reverse-domain identifier, by which Windows groups the program's windows in the taskbar. */
  id: string
  /** The folder that holds the program's package.json, which says its version. */
  folder: string
  /** Another user data folder. An installed build ignores it. */
  userData?: string | undefined
  /**
   * For tests: a file in which the test writes the path that the next file dialog is to give. It is taken once; without
   * the file the dialog counts as cancelled. No dialog is shown. An installed build ignores it.
   */
  dialogAnswer?: string | undefined
}

/** What the shell offers to the main process. */
export interface Desktop {
  readonly name: string
  readonly version: string
  /** Whether this is an installed build, not a run from the sources. */
  readonly packaged: boolean
  /** The command line after the program's own file. */
  readonly args: readonly string[]
  readonly paths: DesktopPaths
  readonly sealer: Sealer

  /** False when another copy of this user runs on the same data folder; that one's `secondStart` is then called. */
  becomeOnlyCopy(secondStart: () => void): Promise<boolean>

  startChild<ToChild, FromChild>(options: ChildOptions<FromChild>): Child<ToChild>
  /** A fresh channel: hand one end to a child with `post`, the other to the page with `givePort` or to another child. */
  channel(): [ChannelEnd, ChannelEnd]
  /** Resolves when the page has loaded. Rejects, with the reason, when it has not within the time limit. */
  openWindow(options: WindowOptions): Promise<DesktopWindow>

  /** Resolves when the user has read it. */
  errorBox(title: string, text: string): Promise<void>
  /** The chosen file's full path, or null when the user cancelled. */
  askForFile(question: FileQuestion): Promise<string | null>
  copyText(text: string): Promise<void>
  /** Opens an https or mailto link with the user's own programs; refuses any other. */
  openLink(link: string): Promise<void>
  /** Prints without a question, on the printer's own paper, without running the page's scripts. */
  printPage(print: { html: string; printer: string; title: string }): Promise<number | null>

  /** What to do when the window is closed or `quit` is called: go on to the end, or hold it and call `exit` later. */
  onQuit(decide: () => 'go on' | 'hold'): void
  quit(): void
  /** Ends the program at once, and its window and children with it. */
  exit(code: number): never
  /** The program starts again, with the same command line, once it has ended. */
  relaunchAfterExit(): void
}

export interface DesktopPaths {
  userData: string
  /** The files that were installed beside the program. */
  resources: string
  documents: string
  temp: string
  /** The program that runs; the one that Windows' firewall knows. */
  executable: string
}

export interface Sealer {
  /** "development key": a key in a file stands in for the system's store, in runs from the sources only. */
  available(): 'system' | 'development key' | 'none'
  /** Seals a text so that only this user of this PC can read it. */
  seal(text: string): Uint8Array
  unseal(sealed: Uint8Array): string
}

/** An end that has not been handed to anybody yet. */
export interface ChannelEnd {
  readonly channel: number
  readonly side: 0 | 1
}

export interface ChildOptions<FromChild> {
  /** As the system's process list shows it. */
  name: string
  file: string
  /** The part of the child's heap for young objects, in MiB. */
  semiSpaceMiB?: number
  onMessage(message: FromChild): void
  /** Called once: the exit code, or 1 when a signal ended it. */
  onExit(code: number): void
}

export interface Child<ToChild> {
  /** A message, and with it one end of a channel for the child to keep. */
  post(message: ToChild, end?: ChannelEnd): void
  kill(): void
}

export interface WindowOptions {
  title: string
  /** What the window says until the page has begun. */
  opening: string
  /** A PNG file. */
  icon: string
  /** The colour of the window until the page first paints, as "#f4f5f2". */
  background: string
  /** The folder with the page's files, of which it can load any; it starts at index.html. */
  page: string
  /**
   * Runs in the page before the page's own scripts. It is sent as text, so it uses nothing from outside itself but
   * types. What it hides from `window` the page's scripts can't reach.
   */
  bridge: (shell: PageShell) => void
  /** What the bridge may call. Only the program's own page reaches them; its questions are to be checked. */
  calls: Record<string, (question: unknown) => unknown>
  /** Nothing is shown and no screen is needed; the page has this size. */
  hidden?: { width: number; height: number } | undefined
  /** For tests: any program of this PC can then drive the page. An installed build ignores it. */
  debugPort?: boolean | undefined
  /** At every load of the page, before it asks for its ports: the moment to hand it fresh ones. */
  onLoad(window: DesktopWindow): void
}

export interface DesktopWindow {
  givePort(name: string, end: ChannelEnd): void
  reload(): void
  /** Brings it before other programs' windows, from the taskbar too. */
  focus(): Promise<void>
}

export interface FileQuestion {
  mode: 'open' | 'save'
  title: string
  /** What the files are called, for example "Excel workbooks". */
  kind: string
  extension: string
  /** The name that a save proposes, in the documents folder. */
  name: string
  /** What is asked before a save replaces the file of this name. */
  replaces(name: string): string
}
