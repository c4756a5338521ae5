import { useRef, useState } from 'react'
import type { ImportState } from '../../../../shared/opening-import.ts'
import { errorCodeOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { errorMessage } from '../../../kit/formats/labels.ts'
import { usePoll } from '../../../kit/reads/use-poll.ts'

const IMPORT_POLL_MS = 300

const isWorking = (state: ImportState | null): boolean =>
  state?.phase === 'reading' || state?.phase === 'matching' || state?.phase === 'importing'

/**
 * The state of the writer's import, which goes on when somebody leaves the screen. It is read while the writer works, and
 * after each step here.
 */
export const useOpeningImport = () => {
  const [state, setState] = useState<ImportState | null>(null)
  const [asked, setAsked] = useState(1)
  const [answered, setAnswered] = useState(0)
  const again = () => setAsked(times => times + 1)
  usePoll(
    () => writerClient.openingImport({ type: 'importState' }),
    now => {
      setState(now)
      setAnswered(asked)
    },
    isWorking(state) || answered !== asked ? IMPORT_POLL_MS : null,
    { key: String(asked) },
  )

  const running = useRef(false)
  const [busy, setBusy] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)

  /** Does one thing at a time: presses meanwhile do nothing. */
  const act = async (work: () => Promise<void>): Promise<void> => {
    if (running.current) return
    running.current = true
    setBusy(true)
    setProblem(null)
    try {
      await work()
    } catch (error) {
      setProblem(errorMessage(errorCodeOf(error), 'error.tillOther'))
    }
    running.current = false
    setBusy(false)
    again()
  }

  const run = (type: 'chooseWorkbook' | 'runImport' | 'closeImport') =>
    void act(async () => setState(await writerClient.openingImport({ type })))

  return { state, again, busy, problem, act, run }
}
