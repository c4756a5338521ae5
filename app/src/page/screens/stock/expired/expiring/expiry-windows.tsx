import { useState } from 'react'
import { t } from '../../../../../shared/texts/index.ts'
import { type AnswerOf, writerClient } from '../../../../kit/clients/writer-client.ts'
import { Icon } from '../../../../kit/inputs/icon.tsx'
import { ErrorLine } from '../../../../kit/inputs/notice.tsx'
import { refuseForm } from '../../../../kit/inputs/sending.ts'
import { useForm } from '../../../../kit/inputs/use-form.ts'

const MIN_DAYS = 1
const MAX_DAYS = 365

type Settings = Pick<AnswerOf<'pharmacySettings'>, 'expiringSoonDays' | 'expiryCheckLeadDays'>
type Field = keyof Settings

const WORDS = {
  expiringSoonDays: {
    line: 'expiring.windowLine',
    change: 'expiring.changeWindow',
    label: 'expiring.windowLabel',
    unit: 'expiring.windowDays',
  },
  expiryCheckLeadDays: {
    line: 'expiring.leadLine',
    change: 'expiring.changeLead',
    label: 'expiring.leadLabel',
    unit: 'expiring.leadDays',
  },
} as const

/** The checks must not fall due before a batch is listed as expiring soon. */
const refusalOf = (field: Field, days: number, { expiringSoonDays, expiryCheckLeadDays }: Settings): string | null => {
  if (field === 'expiringSoonDays' && days < expiryCheckLeadDays) {
    return t('expiring.windowBelowLead', { lead: expiryCheckLeadDays })
  }
  if (field === 'expiryCheckLeadDays' && days > expiringSoonDays) {
    return t('expiring.leadAboveWindow', { window: expiringSoonDays })
  }
  return null
}

interface ExpiryWindowsProps {
  settings: Settings
  mayChange: boolean
  onChanged: () => void
}

/** How far the list looks ahead, and how long before a batch expires it is to be counted. */
export const ExpiryWindows = ({ settings, mayChange, onChanged }: ExpiryWindowsProps) => {
  const [asked, ask] = useState<{ field: Field; changing: boolean } | null>(null)
  const leave = () => ask(now => now && { ...now, changing: false })
  return (
    <div className="setting-line">
      {(['expiringSoonDays', 'expiryCheckLeadDays'] as const).map(field =>
        asked?.field === field && asked.changing ? (
          <ExpiryWindowEditor
            key={field}
            field={field}
            settings={settings}
            onSaved={() => {
              leave()
              onChanged()
            }}
            onCancel={leave}
          />
        ) : (
          <p key={field}>
            <Icon name="calendar" size={16} />
            {t(WORDS[field].line, { days: settings[field] })}
            {mayChange && (
              <button
                type="button"
                className="button button-quiet"
                aria-label={t(WORDS[field].change)}
                // biome-ignore lint/a11y/noAutofocus: once it is changed, the keyboard is back where it began
                autoFocus={asked?.field === field}
                onClick={() => ask({ field, changing: true })}
              >
                {t('expiring.change')}
              </button>
            )}
          </p>
        ),
      )}
    </div>
  )
}

interface ExpiryWindowEditorProps {
  field: Field
  settings: Settings
  onSaved: () => void
  onCancel: () => void
}

const ExpiryWindowEditor = ({ field, settings, onSaved, onCancel }: ExpiryWindowEditorProps) => {
  const form = useForm({ days: String(settings[field]) }, { otherProblem: 'stock.failed' })
  const { onChange, invalid, ...box } = form.box('days')
  const words = WORDS[field]

  const save = () =>
    form.send(async () => {
      const typed = form.typed.days.trim()
      const days = Number(typed)
      if (!/^\d+$/.test(typed) || days < MIN_DAYS || days > MAX_DAYS) {
        return refuseForm(t('expiring.windowRange', { min: MIN_DAYS, max: MAX_DAYS }), 'days')
      }
      const refusal = refusalOf(field, days, settings)
      if (refusal !== null) return refuseForm(refusal, 'days')
      const changed: Partial<Record<typeof field, number>> = { [field]: days }
      return writerClient.execute({ type: 'setPharmacySettings', ...changed })
    }, onSaved)

  return (
    <div className="expiry-window" ref={form.formRef}>
      <label>
        {t(words.label)}
        <input
          className="field"
          inputMode="numeric"
          autoComplete="off"
          // biome-ignore lint/a11y/noAutofocus: somebody has just asked to change it
          autoFocus
          onFocus={event => event.target.select()}
          aria-invalid={invalid}
          onChange={event => onChange(event.target.value)}
          onKeyDown={event => {
            const act = { Enter: save, Escape: onCancel }[event.key]
            if (!act) return
            event.preventDefault()
            event.stopPropagation()
            act()
          }}
          {...box}
        />
      </label>
      {t(words.unit)}
      <button type="button" className="button" disabled={form.busy} onClick={save}>
        {t('expiring.saveWindow')}
      </button>
      <button type="button" className="button button-quiet" disabled={form.busy} onClick={onCancel}>
        {t('expiring.cancelWindow')}
      </button>
      {form.problem !== null && <ErrorLine>{form.problem}</ErrorLine>}
    </div>
  )
}
