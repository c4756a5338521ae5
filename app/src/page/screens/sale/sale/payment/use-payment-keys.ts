import { flushSync } from 'react-dom'
import { cycleIndex } from '../../../../kit/keys/cycle-index.ts'
import { isTextField, isWritten, typeText } from '../../../../kit/keys/text-fields.ts'
import { useHoldUntilReady, useKeyHold } from '../../../../kit/keys/use-key-hold.ts'
import { useWindowKeys } from '../../../../kit/keys/use-window-keys.ts'
import { type StepProps, waitsForBasket } from '../step-props.ts'
import { PAYMENT_METHODS } from './payment-methods.ts'
import type { Payment } from './use-payment.ts'

interface PaymentKeysOptions {
  box: StepProps['box']
  toBuyer: () => void
}

/** The keys of the payment. Letters and digits go into its box, wherever the focus is. */
export const usePaymentKeys = (payment: Payment, { box, toBuyer }: PaymentKeysOptions): void => {
  const { active, draft, accounts, edit, submit, payBy, split, back } = payment
  const keyHold = useKeyHold({ escapeGoesThrough: true, withClicksOn: waitsForBasket })
  // An Enter typed for an account must not pay in cash, if F1 was pressed since.
  const waitsForAccounts = useHoldUntilReady(keyHold, accounts.landed, () => draft.method === 'credit')

  const step = (down: boolean) => {
    const { rows, picked } = accounts
    const to = picked && rows[cycleIndex(rows.indexOf(picked), rows.length, down)]
    if (to) edit({ accountId: to.creditAccountId })
  }

  /** Answers whether the key was one for the accounts. */
  const accountKey = (key: string): boolean => {
    const digit = /^\d$/.test(key)
    if (!digit && !/^(Enter|ArrowDown|ArrowUp|F3)$/.test(key)) return false
    // "Room 2" is being typed: the 2 is no account's number.
    if (digit && /[\s\d]$/.test(draft.accountText)) return false
    if (waitsForAccounts(key)) return true
    if (digit && accounts.beginsName(key)) return false
    if (digit) {
      const account = accounts.rows[Number(key) - 1]
      keyHold.unlessScanned(() => {
        if (account) submit({ account })
      })
    } else if (key.startsWith('Arrow')) step(key === 'ArrowDown')
    else if (key === 'Enter' && accounts.read.state === 'failed') void accounts.read.refresh()
    else if (key === 'Enter' && accounts.offersToAdd) accounts.add()
    else if (key === 'Enter') submit()
    else payBy('credit')
    return true
  }

  /** With MoMo as a part of the payment there are two boxes, one under the other. */
  const boxes = (): HTMLInputElement[] => [...(box.current?.closest('section')?.querySelectorAll('input') ?? [])]
  const toBox = (place: number) => boxes()[place]?.focus()

  /**
   * No amount begins with a letter: it is the next product's name, typed on by heart after an Enter too many, perhaps with its
   * count. Answers whether the search has got it.
   */
  const beginsProduct = (key: string): boolean => {
    const into = boxes().find(one => one.matches(':focus')) ?? box.current
    if (payment.busy || into?.inputMode !== 'decimal' || !/^\p{L}$/u.test(key)) return false
    const count = into.value.slice(0, into.selectionStart ?? 0)
    if (!/^(\d{1,4} )?$/.test(count)) return false
    flushSync(payment.toBasket)
    const search = document.activeElement
    if (isTextField(search)) search.select()
    typeText(count + key)
    return true
  }

  const actions: Record<string, () => void> = {
    Escape: back,
    F5: split,
    F8: toBuyer,
    Enter: () => {
      const [amount, reference] = boxes()
      if (reference && amount?.matches(':focus')) reference.focus()
      else submit()
    },
    ArrowDown: () => toBox(1),
    ArrowUp: () => toBox(0),
    ...Object.fromEntries(PAYMENT_METHODS.map(({ method, key }) => [key, () => payBy(method)])),
  }

  useWindowKeys(
    event => {
      const { key, target } = event
      if (event.ctrlKey || event.altKey || event.metaKey) return
      // Enter or Space presses the button that has the focus.
      if (target instanceof HTMLButtonElement && (key === 'Enter' || key === ' ')) return
      if (beginsProduct(key) || (draft.method === 'credit' && accountKey(key))) event.preventDefault()
      else if (actions[key] || /^F\d+$/.test(key)) {
        event.preventDefault()
        actions[key]?.()
      } else if ((isWritten(event) || key === 'Backspace') && !boxes().some(one => one.matches(':focus'))) {
        box.current?.focus()
      }
    },
    { active, first: true },
  )
}
