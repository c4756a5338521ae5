/** This PC's printer and cash drawer, kept in a file of its own: they are no record, and no other PC hears of them. */

import { readFileSync, renameSync, writeFileSync } from 'node:fs'
import { DomainError } from '@corvessa/domain-core'
import { isRecord } from '@corvessa/domain-core/signed'
import { DRAWER_PINS, type DrawerPin, PAPERS } from '@corvessa/receipt'
import type { HardwareSetup, Printer } from '../../shared/hardware.ts'

export interface HardwareStore {
  read(): HardwareSetup
  write(setup: HardwareSetup): void
}

/** For a PC that was never set up. */
export const DEFAULT_SETUP: HardwareSetup = { printer: null, paper: '80mm', drawerPin: 2 }

/**
 * Keeps the setup in a file. One that can't be read counts as none. A new one counts from the next print on, and outlives a
 * power cut.
 */
export const fileStore = (file: string): HardwareStore => ({
  read: () => {
    try {
      return checkSetup(JSON.parse(readFileSync(file, 'utf8')))
    } catch {
      return DEFAULT_SETUP
    }
  },
  write: setup => {
    writeFileSync(`${file}.new`, JSON.stringify(setup, null, '\t'), { flush: true })
    renameSync(`${file}.new`, file)
  },
})

export const memoryStore = (setup: HardwareSetup = DEFAULT_SETUP): HardwareStore => {
  let held = setup
  return {
    read: () => held,
    write: next => {
      held = next
    },
  }
}

const invalid = (message: string): never => {
  throw new DomainError('invalidSetting', message)
}

/** Checks a setup that comes from outside, and answers its own fields alone. */
export const checkSetup = (given: unknown): HardwareSetup => {
  if (!isRecord(given)) return invalid('No setup given.')
  const paper = PAPERS.find(one => one === given.paper) ?? invalid('Receipt paper is 58mm or 80mm.')
  const printer = checkPrinter(given.printer)
  return { printer, paper, drawerPin: given.drawerPin === null ? null : checkDrawerPin(given.drawerPin) }
}

export const checkDrawerPin = (pin: unknown): DrawerPin =>
  DRAWER_PINS.find(one => one === pin) ?? invalid('A drawer is on pin 2 or pin 5.')

const checkPrinter = (given: unknown): Printer | null => {
  if (given === null || given === undefined) return null
  const { kind, name, driver, host, port }: Record<string, unknown> = isRecord(given) ? given : {}
  if (kind === 'windows') {
    if (typeof name !== 'string' || name.trim() === '') return invalid('Pick a printer.')
    return { kind, name, driver: driver === true }
  }
  if (kind !== 'network') return invalid('A printer is a Windows printer or a network printer.')
  const address = typeof host === 'string' ? host.trim() : ''
  if (!/^[A-Za-z0-9.:[\]-]+$/.test(address)) invalid("A network printer's address is like 192.168.1.50.")
  if (typeof port !== 'number' || !Number.isInteger(port) || port < 1 || port > 65_535) {
    return invalid('A port is a whole number from 1 to 65535.')
  }
  return { kind, host: address, port }
}
