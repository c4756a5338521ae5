/*
 * Shows the cover target as a line of text and swaps it for a number box while it is being
 * changed. Saving writes the setting, updates the copy held here, closes the box and then tells
 * the parent, whose list depends on the target. A failed write reports false to the box and leaves
 * it open.
 */
import { COVER_TARGET_MAX_DAYS } from '@corvessa/domain-core/rules'
import { useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { NumberSetting } from '../../../kit/inputs/number-setting.tsx'
import { useWindowKeys } from '../../../kit/keys/use-window-keys.ts'
import { useRead } from '../../../kit/reads/use-read.ts'

interface CoverTargetProps {
  mayChange: boolean
  /**
   * Called after a successful save, never on cancel or failure.
   */
  onChanged: () => void
}

/** For how many days stock is to be ordered. */
export const CoverTarget = ({ mayChange, onChanged }: CoverTargetProps) => {
  const settings = useRead(() => writerClient.query({ type: 'pharmacySettings' }))
  const [changing, change] = useState(false)
  const changeButton = useRef<HTMLButtonElement>(null)
  /** Closes the box, and gives the focus back to the button that opened it. */
  const leave = () => {
    // The button isn't in the page while the box is open, so its ref is null until the line is
    // drawn again. flushSync forces that drawing now; with an ordinary update the focus call would
    // find nothing.
    flushSync(() => change(false))
    changeButton.current?.focus()
  }
  // Escape is listened for only while the box is open.
  useWindowKeys(({ key }) => key === 'Escape' && leave(), { active: changing })
  const { latest } = settings
  // Nothing is drawn until the settings have been read once. The hooks must all stay above this
  // return, as React needs the same ones on each render.
  if (!latest) return null
  const days = latest.coverTargetDays

  const save = async (coverTargetDays: number): Promise<boolean> => {
    try {
      await writerClient.execute({ type: 'setPharmacySettings', coverTargetDays })
    } catch {
      return false
    }
    // Shown at once, even if the settings can't be read again.
    settings.put({ ...latest, coverTargetDays })
    // Not awaited, so a slow read doesn't keep the box open.
    void settings.refresh()
    leave()
    onChanged()
    return true
  }

  if (!changing) {
    return (
      <div className="setting-line">
        <p>
          {t('analytics.coverTarget.line', { days })}
          {mayChange && (
            <button
              ref={changeButton}
              type="button"
              className="button button-quiet"
              aria-label={t('analytics.coverTarget.changeLabel')}
              onClick={() => change(true)}
            >
              {t('expiring.change')}
            </button>
          )}
        </p>
      </div>
    )
  }
  return (
    <div ref={toItsBox}>
      <NumberSetting
        label={t('settings.coverTarget')}
        unit={t('settings.coverTargetUnit')}
        help={t('settings.coverTargetHelp')}
        value={days}
        min={1}
        max={COVER_TARGET_MAX_DAYS}
        onSave={save}
      >
        <button type="button" className="button button-quiet" onClick={leave}>
          {t('expiring.cancelWindow')}
        </button>
      </NumberSetting>
    </div>
  )
}

/** Selects the number in the box, so that typing replaces it. */
const toItsBox = (place: HTMLElement | null): void => {
  // React calls this with the element on mounting and with null on unmounting, hence the optional
  // steps. It stands outside the component to stay the same function: one made anew on each render
  // would run again and select the number in the middle of typing.
  const box = place?.querySelector('input')
  box?.focus()
  box?.select()
}
