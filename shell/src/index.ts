/** The desktop, for the main process. A child process uses `@corvessa/shell/child`, the page's types are in `/page`. */
import type { Desktop, DesktopOptions } from './desktop.ts'

export type * from './desktop.ts'

export type OpenDesktop = (options: DesktopOptions) => Desktop
