/** What any process may ask of the operating system, without a window. */

export interface InstalledPrinter {
  name: string
  /** The name of its port, for example a USB or TCP/IP port. */
  port: string
  isDefault: boolean
  /** Windows marks it as a network printer. */
  network: boolean
}
