/**
 * Of a host with several addresses Node.js gives up on each but the last after a quarter of a second. A mobile line often
 * takes longer, and where the last address is an IPv6 one that the line can't reach, the cloud would never answer.
 */
import { setDefaultAutoSelectFamilyAttemptTimeout } from 'node:net'

/** For every connection of the process: the sync link and the updates are the cloud's too. */
setDefaultAutoSelectFamilyAttemptTimeout(3000)
