/** Where a PC that isn't set up yet finds the cloud. Every registered PC keeps the origin that it registered with. */
export const CORVESSA_CLOUD_URL = 'https://cloud.corvessa.com'
