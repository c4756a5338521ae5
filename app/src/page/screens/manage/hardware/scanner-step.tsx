/*
 * Tries out a scanner and tells whether its scans end as the counter needs. `ScannerStep` holds
 * the state of the check, and `ScanBox` turns key presses, text and silence into the next state
 * and hands it back through `onCheck`. The rules themselves are in the pure functions of the
 * check, so this part only supplies keys and times.
 */
import { type KeyboardEvent, useEffect, useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { Field } from '../../../kit/inputs/field.tsx'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { marks } from '../../../kit/keys/marks.ts'
import { typedAt } from '../../../kit/keys/presses.ts'
import { isWritten } from '../../../kit/keys/text-fields.ts'
import { HardwareStep, StepNotice } from './hardware-step.tsx'
import {
  SCAN_ENDS_MS,
  SCANNER_CHECK_START,
  type ScannerCheck,
  scannerCheckIdle,
  scannerCheckStep,
} from './scanner-check.ts'

export const ScannerStep = () => {
  // Null until the button is pressed, after which the box takes the button's place.
  const [check, setCheck] = useState<ScannerCheck | null>(null)
  // A new key after a good scan sets the verdict back to waiting, so the step is ready only until
  // the next scan begins.
  const works = check?.verdict.kind === 'ok'
  return (
    <HardwareStep
      step={4}
      title={t('hardware.scanner')}
      ready={works}
      state={t(works ? 'hardware.scannerWorks' : 'hardware.scannerUnchecked')}
    >
      <p className="help">{t('hardware.scannerHelp')}</p>
      {check ? (
        <ScanBox check={check} onCheck={setCheck} />
      ) : (
        <button type="button" className="button" onClick={() => setCheck(SCANNER_CHECK_START)}>
          <Icon name="barcode" />
          {t('hardware.checkScanner')}
        </button>
      )}
    </HardwareStep>
  )
}

interface ScanBoxProps {
  check: ScannerCheck
  onCheck: (check: ScannerCheck) => void
}

/** The box that a scanner is tried in. It shows what the check has read, not what is typed. */
const ScanBox = ({ check, onCheck }: ScanBoxProps) => {
  const { text, verdict } = check

  useEffect(() => {
    // A verdict empties `times`, so no timer runs before the first key or after a verdict.
    if (check.times.length === 0) return
    // Each counted key makes a new `check`, which clears the old timer and starts another. It
    // therefore fires 400 ms after the last key, not after the first.
    const waiting = setTimeout(() => onCheck(scannerCheckIdle(check)), SCAN_ENDS_MS)
    return () => clearTimeout(waiting)
  }, [check, onCheck])

  const onKey = (event: KeyboardEvent) => {
    const { key, ctrlKey, altKey, metaKey } = event
    // Shortcuts are left to the rest of the page and add nothing to the text.
    if (ctrlKey || altKey || metaKey) return
    // An ignored key gives back the same object, which the comparison below relies on.
    const next = scannerCheckStep(check, key, typedAt(event.nativeEvent))
    // A Tab that no scanner typed leads on to the next control.
    if (next !== check || key === 'Enter' || isWritten(event.nativeEvent)) event.preventDefault()
    onCheck(next)
  }

  /** For text that comes without keys, as from a keyboard on the screen. */
  const onText = (written: string) => {
    // Only text added at the end can be read as new keys, so deletions and changes in the middle
    // are ignored. With "50" read, "501" passes on just the "1".
    if (!written.startsWith(text)) return
    const now = performance.now()
    onCheck([...written.slice(text.length)].reduce((before, key) => scannerCheckStep(before, key, now), check))
  }

  return (
    <>
      <Field
        label={t('hardware.scanAnyPack')}
        placeholder={t('hardware.scanPlaceholder')}
        autoFocus
        {...marks({ takesScans: true })}
        value={text}
        onChange={onText}
        onKeyDown={onKey}
      />
      <div role="status">
        {verdict.kind !== 'waiting' && (
          <StepNotice done={verdict.kind === 'ok'}>
            {t(`hardware.scan.${verdict.kind}`, { text: verdict.text })}
          </StepNotice>
        )}
      </div>
    </>
  )
}
