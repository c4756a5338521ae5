import { type RefObject, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import type { DeviceAnswer, DeviceCall, SetupFailure } from '../../../shared/device-setup.ts'
import { callDevice } from '../clients/device-client.ts'
import { welcomeErrorText } from './device-failures.ts'
import { focusFirstInvalid } from './focus.ts'

type Done<Call extends DeviceCall> = Extract<DeviceAnswer<Call>, { ok: true }>

export interface DeviceStep {
  /** While it is true, every control of the panel is disabled. */
  busy: boolean
  notice: string | null
  /** For the element around the boxes. */
  form: RefObject<HTMLFormElement | null>
  /** Shows a notice; null takes it away once something is typed. */
  say(notice: string | null): void
  /** Ends the step with a notice. `mark` marks the wrong boxes, and the first of them gets the focus. */
  refuse(notice: string, mark?: () => void): void
  /** Calls the main process. Answers null when the call failed and the panel says why. */
  ask<Call extends DeviceCall>(call: Call, mark?: (failure: SetupFailure) => void): Promise<Done<Call> | null>
  /** Gives up the Owner's sign-in, and goes back whatever the main process answers. */
  leave(onLeft: () => void): void
}

/**
 * A panel's calls to set this PC up, one at a time. After one that succeeded the panel stays busy: another takes its
 * place, or the main process loads the page again, because the PC is set up.
 */
export const useDeviceStep = (failureText = welcomeErrorText): DeviceStep => {
  const asking = useRef(false)
  const before = useRef<Element | null>(null)
  const form = useRef<HTMLFormElement>(null)
  const [busy, setBusy] = useState(false)
  const [notice, setNotice] = useState<string | null>(null)

  const refuse = (text: string, mark?: () => void) => {
    asking.current = false
    flushSync(() => {
      setBusy(false)
      setNotice(text)
      mark?.()
    })
    if (form.current?.querySelector('[aria-invalid="true"]')) return focusFirstInvalid(form.current)
    // A control that was disabled while busy has lost the focus.
    if (before.current instanceof HTMLElement) before.current.focus()
    if (before.current instanceof HTMLInputElement) before.current.select()
  }

  const ask: DeviceStep['ask'] = async (call, mark) => {
    if (asking.current) return null
    asking.current = true
    before.current = document.activeElement
    setBusy(true)
    setNotice(null)
    const answer = await callDevice(call)
    if (answer.ok) return answer
    refuse(failureText(answer.failure), () => mark?.(answer.failure))
    return null
  }

  const leave = (onLeft: () => void) => void ask({ kind: 'leaveReplace' }).then(onLeft)

  return { busy, notice, form, say: setNotice, refuse, ask, leave }
}
