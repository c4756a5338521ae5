/**
 * Lets connections to the cloud take longer. If a host has several addresses, Node.js gives up on each but the last after a
 * quarter of a second, which a mobile line often needs. And the last may be an IPv6 address that the line can't reach.
 */
import { setDefaultAutoSelectFamilyAttemptTimeout } from 'node:net'

/** For every connection of the process: the sync link and the updates are the cloud's too. */
setDefaultAutoSelectFamilyAttemptTimeout(3000)
