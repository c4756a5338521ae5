/**
 * The drawers that a form is typed into. Both take the form from `useForm`: while it is being sent its buttons are disabled,
 * and a refusal is said beside them.
 *
 *   <FormDrawer form={form} title={…} confirmLabel={…} onConfirm={() => form.send(save, onSaved)} onCancel={close}>
 *     <Field label={…} {...form.box('name')} />
 *   </FormDrawer>
 *
 * The first box has the focus. Enter confirms and Escape leaves; a press beside the drawer does neither, for what was typed
 * would be gone.
 */
import { type ReactNode, useId, useLayoutEffect, useRef } from 'react'
import { ModalDialog } from './dialogs.tsx'
import { Icon, type IconName } from './icon.tsx'
import { KeyCap } from './key-cap.tsx'
import { ErrorLine } from './notice.tsx'
import type { Form } from './use-form.ts'

interface FormDrawerProps {
  form: Form
  title: string
  intro?: string
  confirmLabel: string
  /** The text of the confirming button while the form is being sent. */
  busyLabel?: string
  cancelLabel: string
  onConfirm: () => void
  onCancel: () => void
  /** As in `ModalDialog`. */
  unasked?: 'line' | 'sale'
  children: ReactNode
}

const FIRST_BOX = ':is(input:not([type="checkbox"], [type="radio"]), select, textarea):not(:disabled)'

const useFormDrawer = ({ form, onConfirm, onCancel }: FormDrawerProps) => {
  const id = useId()
  const boxes = useRef<HTMLElement>(null)
  useLayoutEffect(() => boxes.current?.querySelector<HTMLElement>(FIRST_BOX)?.focus(), [])
  return {
    titleId: id,
    boxesRef: (element: HTMLElement | null): void => {
      boxes.current = element
      form.formRef(element)
    },
    onKey: (event: KeyboardEvent): void => {
      if (event.key === 'Escape' && !form.busy) onCancel()
      if (event.key !== 'Enter' || event.target instanceof HTMLButtonElement) return
      event.preventDefault()
      onConfirm()
    },
  }
}

/** A short form of one column, over the middle of the screen. */
export const FormDrawer = (props: FormDrawerProps & { className?: string; onBackdropClick?: () => void }) => {
  const { form, title, intro, confirmLabel, busyLabel = confirmLabel, cancelLabel, onConfirm, onCancel } = props
  const { titleId, boxesRef, onKey } = useFormDrawer(props)
  return (
    <ModalDialog
      className="dialog"
      labelledBy={titleId}
      onKey={onKey}
      onBackdropClick={props.onBackdropClick}
      steps="form"
      unasked={props.unasked}
    >
      <header className="dialog-head">
        <h2 id={titleId}>{title}</h2>
        {intro && <p>{intro}</p>}
      </header>
      <div className={`dialog-fields ${props.className ?? ''}`} ref={boxesRef}>
        {props.children}
      </div>
      <ErrorLine>{form.problem}</ErrorLine>
      <footer className="dialog-actions">
        <button type="button" className="button" disabled={form.busy} onClick={onCancel}>
          {cancelLabel}
          <KeyCap>Esc</KeyCap>
        </button>
        <button type="button" className="button button-go" disabled={form.busy} onClick={onConfirm}>
          {form.busy ? busyLabel : confirmLabel}
          <KeyCap>Enter</KeyCap>
        </button>
      </footer>
    </ModalDialog>
  )
}

interface SideFormDrawerProps extends FormDrawerProps {
  icon: IconName
  /** The other side, with other ways to go on, as products with a similar name. */
  beside?: ReactNode
}

/** A form with a second side. */
export const SideFormDrawer = (props: SideFormDrawerProps) => {
  const { form, icon, title, intro, confirmLabel, busyLabel = confirmLabel, cancelLabel, onConfirm, onCancel } = props
  const { titleId, boxesRef, onKey } = useFormDrawer(props)
  return (
    <ModalDialog className="dialog drawer" labelledBy={titleId} onKey={onKey} steps="form">
      <header className="drawer-head">
        <h1 id={titleId}>
          <Icon name={icon} size={22} />
          {title}
        </h1>
        {intro && <p className="help">{intro}</p>}
        <button type="button" className="button" disabled={form.busy} onClick={onCancel}>
          {cancelLabel}
          <KeyCap>Esc</KeyCap>
        </button>
      </header>
      <div className="sides">
        <section className="side-ground drawer-fields" ref={boxesRef}>
          {props.children}
        </section>
        <section className="side-paper">
          <div className="side-body">{props.beside}</div>
          <footer className="side-foot">
            <ErrorLine>{form.problem}</ErrorLine>
            <button type="button" className="button button-go" disabled={form.busy} onClick={onConfirm}>
              {form.busy ? busyLabel : confirmLabel}
              <KeyCap>Enter</KeyCap>
            </button>
          </footer>
        </section>
      </div>
    </ModalDialog>
  )
}
