/** The frame of the forms that stand beside the lists of this screen. */
import type { KeyboardEvent, ReactNode, SyntheticEvent } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { Icon, type IconName } from '../../../kit/inputs/icon.tsx'
import { ErrorLine } from '../../../kit/inputs/notice.tsx'
import type { Form } from '../../../kit/inputs/use-form.ts'
import { DeedNotice } from '../../../kit/reads/deed-notice.tsx'
import type { Person } from '../../../kit/reads/staff-and-roles.ts'
import type { Deeds } from '../../../kit/reads/use-deeds.ts'

/** Where the screen says what was done. */
export interface SaidAt {
  deeds: Pick<Deeds, 'doneAt' | 'problemAt' | 'forget'>
  at: string
}

interface StaffFormProps {
  form: Form
  said: SaidAt
  /** Something else is being saved. */
  busy: boolean
  /** Whether there is something to save. If not, the button looks disabled, but Enter can still say what is missing. */
  ready: boolean
  saveLabel: string
  onSave: () => void
  children: ReactNode
}

const formProps = ({ form, said: { deeds, at }, busy, onSave }: StaffFormProps) => ({
  ref: form.formRef,
  noValidate: true,
  // Clears the notice of the last change.
  onChange: () => deeds.forget(at),
  onSubmit: (event: SyntheticEvent) => {
    event.preventDefault()
    if (busy || form.busy) return
    deeds.forget()
    onSave()
  },
})

const FormNotice = ({ form, said }: Pick<StaffFormProps, 'form' | 'said'>) =>
  form.problem === null ? <DeedNotice {...said} /> : <ErrorLine>{form.problem}</ErrorLine>

/** What each part of a person's details is given. */
export interface StaffPartProps {
  person: Person
  /** Something is being saved. */
  busy: boolean
  saidAt: (part: string) => SaidAt
  /** Reads the person again and says what was saved. Answers whether the screen shows it. `work`, if given, is done first. */
  onSaved: (part: string, done: string, work?: () => Promise<unknown>) => Promise<boolean>
  /** Called after a refusal, to read this person's roles again: another PC may have changed them. */
  onRefused: () => void
}

interface StaffPartFormProps extends StaffFormProps {
  title: string
  icon?: IconName
  /** Shown beside the form's button. */
  beside?: ReactNode
}

/** One part of a person's details, saved by itself. */
export const StaffPartForm = (props: StaffPartFormProps) => {
  const { form, said, busy, ready, saveLabel, title, icon, beside, children } = props
  return (
    <form className="part" {...formProps(props)}>
      <h2>{title}</h2>
      {children}
      <div className="buttons staff-save">
        <button type="submit" className="button" aria-disabled={!ready || busy || form.busy}>
          {icon && <Icon name={icon} size={16} />}
          {form.busy ? t('staff.saving') : saveLabel}
        </button>
        {beside}
        <FormNotice form={form} said={said} />
      </div>
    </form>
  )
}

interface StaffSideFormProps extends StaffFormProps {
  title: string
  /** Nothing may be changed, so the form has no buttons. */
  locked?: boolean
  /** Leaves a form that adds something. Left out for the others. */
  onCancel?: () => void
}

/** Keeps the arrow keys on these buttons from picking another row of the list: what was typed would be gone. */
const keepArrows = (event: KeyboardEvent) => {
  if (event.key === 'ArrowDown' || event.key === 'ArrowUp') event.preventDefault()
}

/** A form that fills the side of the screen, with its button at the bottom right. */
export const StaffSideForm = (props: StaffSideFormProps) => {
  const { form, said, busy, ready, saveLabel, title, locked = false, onCancel, children } = props
  return (
    <form className="staff-side-form" aria-label={title} {...formProps(props)}>
      <header className="side-head">
        <h1 className="whole-line">{title}</h1>
      </header>
      <div className="side-body">{children}</div>
      {!locked && (
        // biome-ignore lint/a11y/noStaticElementInteractions: the keys are those of its buttons
        <footer className="side-foot" onKeyDown={keepArrows}>
          <FormNotice form={form} said={said} />
          <div className="staff-side-buttons">
            {onCancel && (
              <button type="button" className="button" disabled={form.busy} onClick={onCancel}>
                {t('staff.cancel')}
              </button>
            )}
            <button type="submit" className="button button-go" aria-disabled={!ready || busy || form.busy}>
              {form.busy ? t('staff.saving') : saveLabel}
            </button>
          </div>
        </footer>
      )}
    </form>
  )
}
