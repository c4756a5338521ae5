/** The desktop, for the main process. A child process uses `@corvessa/shell/child`, the page's types are in `/page`. */
/** The file of the browser that will show the window, or null when this machine has none. */
export { findBrowser } from './browser.ts'
export type * from './desktop.ts'
export { openDesktop } from './open-desktop.ts'
/** The store of secrets alone, for what opens a data folder without being the program. */
export { openSealer } from './sealer.ts'
