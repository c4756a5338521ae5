import { calendarDateAt } from '@corvessa/domain-core/rules'
import { useSyncExternalStore } from 'react'

/** How far the pharmacy's time is ahead of this PC's clock, as the writer last told. */
let ahead = 0

const pharmacyNow = (): number => Date.now() + ahead

export const tellPharmacyTime = (now: number): void => {
  ahead = now - Date.now()
}

/** One timer for the whole page, and only while a screen shows a live time: it fires on each whole second. */
const listeners = new Set<() => void>()
let timer: ReturnType<typeof setTimeout> | undefined

const waitForTheNextSecond = (): void => {
  timer = setTimeout(
    () => {
      waitForTheNextSecond()
      for (const listener of listeners) listener()
    },
    1000 - (pharmacyNow() % 1000),
  )
}

export const onEachSecond = (listener: () => void): (() => void) => {
  listeners.add(listener)
  if (listeners.size === 1) waitForTheNextSecond()
  return () => {
    listeners.delete(listener)
    if (listeners.size === 0) clearTimeout(timer)
  }
}

const currentSecond = (): number => Math.floor(pharmacyNow() / 1000) * 1000

/** The time now, in whole seconds. A component that uses it is drawn again each second. */
export const useClock = (): number => useSyncExternalStore(onEachSecond, currentSecond)

/** Today in the time zone; it changes at midnight there. */
export const useToday = (timeZone: string): string =>
  useSyncExternalStore(onEachSecond, () => calendarDateAt(currentSecond(), timeZone))
