/** The desktop, for the main process. A child process uses `@corvessa/shell/child`, the page's types are in `/page`. */
export type * from './desktop.ts'
export { openDesktop } from './open-desktop.ts'
