/**
 * One end of a message channel, the same in the page and in a child process. Messages arrive in the order of their posting and
 * none is lost. They carry plain records, lists, texts, numbers, booleans, null and `Uint8Array`.
 *
 * The listener names the type of the messages: `port.listen((message: Answer) => …)`. Nothing checks it, since both ends are of
 * one build. For messages that can't be trusted, such as a page's, take `unknown` and check them.
 */
export interface Port<Sent = unknown, Received = never> {
  post(message: Sent): void
  /** Takes the messages, those first that came before; then `closed`, once the other end has closed or gone. */
  listen(take: (message: Received) => void, closed?: () => void): void
  close(): void
}
