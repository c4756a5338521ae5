/** What main and a child process say to each other over their own pipe. */
export type ToChild =
  /** A message of the program, and the port that comes with it. */
  | { kind: 'main'; message: unknown; port: number | null }
  /** What the other end of a channel has posted; null: it has closed. */
  | { kind: 'port'; port: number; text: string | null }

export type FromChild = { kind: 'main'; message: unknown } | { kind: 'port'; port: number; text: string | null }
