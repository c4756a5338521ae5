import { uptime } from 'node:os'

/**
 * Milliseconds that nobody can set, and that go on while the PC sleeps: else each morning would look like a clock set
 * forward. On Linux it is the boot time of /proc/uptime, on Windows `GetTickCount64`; both count sleep, and both move in
 * steps of 10 to 16 ms.
 */
export const steadyNow = (): number => uptime() * 1000
