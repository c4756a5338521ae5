import { type RefObject, useLayoutEffect } from 'react'
import { selectRefused } from '../../../kit/inputs/focus.ts'
import type { Sale } from './sale-state.ts'

/** What every step between the basket and the sale works with. */
export interface StepProps {
  sale: Sale
  /** In the foot of the basket. */
  inline: boolean
  /** The box that takes typing. */
  box: RefObject<HTMLInputElement | null>
}

/** What is typed next takes the place of what was refused: 20 typed behind a 5 would be 520 handed over. */
export const useTypedOver = (error: string | null): void =>
  useLayoutEffect(() => {
    const box = document.activeElement
    if (error && box instanceof HTMLInputElement) selectRefused(box)
  }, [error])

/** `active` once somebody pays: then the step may take the room of the lines. */
export const stepClass = (inline: boolean, active = true): string => {
  if (!inline) return 'step-place'
  return active ? 'step-place step-inline step-active' : 'step-place step-inline'
}

/**
 * A click waits for what was scanned or typed before it, also one on "Switch staff": the sale would be lost. Only in a payment
 * that has begun there is nothing to wait for.
 */
export const waitsForBasket = (clicked: HTMLElement): boolean => !clicked.closest('.step-active, dialog')
