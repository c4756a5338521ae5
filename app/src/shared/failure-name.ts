/** For the log, which people send to whoever helps them: what a failure says may hold what somebody typed. */
export const failureName = (error: unknown): string => (error instanceof Error ? error.name : typeof error)
