/** By these names the page's bridge finds main: the port to the writer, and the calls about setting this PC up. */
export const WRITER_PORT = 'corvessa:writer-port'
export const DEVICE_SETUP = 'corvessa:device-setup'
