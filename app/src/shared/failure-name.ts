/**
 * What the log says of a failure. Not its text, which may quote what somebody typed: people send the log to whoever helps
 * them.
 */
export const failureName = (error: unknown): string => (error instanceof Error ? error.name : typeof error)
