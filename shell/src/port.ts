/**
 * One end of a message channel, the same in the page and in a child process. Messages arrive in the order of their
 * posting and none is lost. They carry plain records, lists, texts, numbers, booleans, null and `Uint8Array`.
 * The types are the program's own word: both ends belong to one build. What a page sends is checked where it is taken.
 */
export interface Port<Sent = unknown, Received = unknown> {
  post(message: Sent): void
  /** Takes the messages, those first that came before; then `closed`, once the other end has closed or gone. */
  listen(take: (message: Received) => void, closed?: () => void): void
  close(): void
}
