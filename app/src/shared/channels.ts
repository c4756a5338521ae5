/** The names under which the page reaches main: the port to the writer, and the calls for setting this PC up. */
export const WRITER_PORT = 'corvessa:writer-port'
export const DEVICE_SETUP = 'corvessa:device-setup'
