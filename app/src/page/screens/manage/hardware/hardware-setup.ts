import { useRef, useState } from 'react'
import type { HardwareSetup } from '../../../../shared/hardware.ts'
import { errorCodeOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { errorMessage } from '../../../kit/formats/labels.ts'

type Change = (now: HardwareSetup) => HardwareSetup

/** The props of each step of the hardware screen. */
export interface StepProps {
  setup: HardwareSetup
  /** Saves a change, and answers whether that worked. */
  save: (change: Change) => Promise<boolean>
  /**
   * Waits until the last choice has been saved or refused, and answers the set-up as it is then: that is what a test tries.
   */
  saved: () => Promise<HardwareSetup>
}

/**
 * Holds the set-up that the steps change. It is saved as a whole, so each change waits for the one before, and is added to its
 * result. A choice shows at once, and is taken back when it is refused.
 */
export const useHardwareSetup = (read: HardwareSetup, onSaved: () => void) => {
  const [held, setHeld] = useState<{ saved: HardwareSetup; changes: readonly Change[] }>({ saved: read, changes: [] })
  const [problem, setProblem] = useState<string | null>(null)
  const last = useRef(Promise.resolve(read))

  const save: StepProps['save'] = async change => {
    const before = last.current
    const saving = before.then(now => writerClient.hardware<'setHardware'>({ type: 'setHardware', setup: change(now) }))
    last.current = saving.catch(() => before)
    setHeld(now => ({ ...now, changes: [...now.changes, change] }))
    const settle = (saved?: HardwareSetup) =>
      setHeld(now => ({ saved: saved ?? now.saved, changes: now.changes.filter(one => one !== change) }))
    try {
      settle(await saving)
      setProblem(null)
      onSaved()
      return true
    } catch (error) {
      settle()
      setProblem(errorMessage(errorCodeOf(error), 'error.tillOther'))
      return false
    }
  }
  return {
    setup: held.changes.reduce((now, change) => change(now), held.saved),
    save,
    saved: () => last.current,
    problem,
  }
}
