/** The system has no printer of the name asked for. */
export class NoSuchPrinter extends Error {
  override name = 'NoSuchPrinter'
}
