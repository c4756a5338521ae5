/**
 * What is logged of a failure. Its text isn't, since it may quote what somebody typed, and people send the log to those who
 * help them.
 */
export const failureName = (error: unknown): string => (error instanceof Error ? error.name : typeof error)
