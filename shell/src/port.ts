/**
 * One end of a message channel, the same in the page and in a child process. Messages arrive in the order of their
 * posting and none is lost. They carry plain records, lists, texts, numbers, booleans, null and `Uint8Array`.
 *
 * Whoever listens says which messages he expects: `port.listen((message: Answer) => …)`. That is the program's own word,
 * both ends being of one build. Where it is not, as with what a page sends, he takes `unknown` and checks.
 */
export interface Port<Sent = unknown, Received = never> {
  post(message: Sent): void
  /** Takes the messages, those first that came before; then `closed`, once the other end has closed or gone. */
  listen(take: (message: Received) => void, closed?: () => void): void
  close(): void
}
