/*
 * Tells whether Windows is ending the session, asked afresh at each call.
 */
import koffi from 'koffi'

const getSystemMetrics = koffi.load('user32.dll').func('int __stdcall GetSystemMetrics(int index)')

export const sessionEnds = (): boolean => getSystemMetrics(0x2000) !== 0 // SM_SHUTTINGDOWN
