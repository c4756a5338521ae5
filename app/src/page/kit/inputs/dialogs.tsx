import {
  type ReactNode,
  type RefObject,
  use,
  useEffect,
  useId,
  useInsertionEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { t } from '../../../shared/texts/index.ts'
import { marks } from '../keys/marks.ts'
import { onDropped } from '../keys/rules/dropped.ts'
import { isTextField } from '../keys/text-fields.ts'
import { useRefusedScan } from '../keys/use-refused-scan.ts'
import { DialogAround, topmostDialog, useWindowKeys } from '../keys/use-window-keys.ts'
import { keepFocusOnMouseDown } from './focus.ts'
import { Icon } from './icon.tsx'
import { KeyCap } from './key-cap.tsx'
import { ErrorLine } from './notice.tsx'
import './dialogs.css'

/** Whether a dialog is open, which keeps the rest of the page out of reach. */
export const modalDialogOpen = (): boolean => topmostDialog() !== null

type Selected = readonly [start: number, end: number] | null

const selectedIn = (box: Element | null): Selected => {
  if (!isTextField(box) || box.selectionStart === box.selectionEnd) return null
  return [box.selectionStart ?? 0, box.selectionEnd ?? 0]
}

/**
 * A box that gets the focus back may have its caret at the start, or none. What was selected there is selected again, so that
 * typing replaces it. Otherwise the caret is put at the end, where the person was typing.
 */
const putCaretBack = (selected: Selected): void => {
  const box = document.activeElement
  if (!isTextField(box) || box.selectionStart === null) return
  const [start, end] = selected ?? [box.value.length, box.value.length]
  box.setSelectionRange(start, end)
}

interface ModalDialogProps {
  role?: 'dialog' | 'alertdialog'
  labelledBy: string
  describedBy?: string
  /** The control that gets the focus when the dialog opens. Left out, it is the first one. */
  initialFocus?: RefObject<HTMLElement | null>
  /** Gets every key that no control took, while no other dialog is open above this one. */
  onKey: (event: KeyboardEvent) => void
  onBackdropClick?: () => void
  className: string
  /** As in `marks`. */
  steps?: string
  /** As in `marks`. */
  unasked?: 'line' | 'sale' | undefined
  children: ReactNode
}

/**
 * The browser's own modal dialog. It takes the focus, and gives it back, in the same moment in which it is drawn or
 * goes. A dialog that does so a frame later loses the next key of somebody who types ahead, or lets it fall into the
 * screen below.
 */
export const ModalDialog = ({
  role = 'dialog',
  labelledBy,
  describedBy,
  initialFocus,
  onKey,
  onBackdropClick,
  className,
  steps,
  unasked,
  children,
}: ModalDialogProps) => {
  const ref = useRef<HTMLDialogElement>(null)

  // The element that had the focus before. A part of the dialog may take the focus while it is drawn, before the dialog opens,
  // and the browser would give it back to that part. This effect runs before that, and after a closing dialog has given the
  // focus back.
  const opener = useRef<{ focused: Element | null; selected: Selected }>({ focused: null, selected: null })
  useInsertionEffect(() => {
    const focused = document.activeElement
    opener.current = { focused, selected: selectedIn(focused) }
  }, [])

  useLayoutEffect(() => {
    const dialog = ref.current
    dialog?.showModal()
    initialFocus?.current?.focus()
    return () => {
      dialog?.close()
      const { focused, selected } = opener.current
      if (dialog?.contains(document.activeElement) && focused instanceof HTMLElement)
        focused.focus({ preventScroll: true })
      putCaretBack(document.activeElement === focused ? selected : null)
    }
  }, [initialFocus])

  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: Escape does by keyboard what a click beside the dialog does
    <dialog
      ref={ref}
      className={className}
      role={role}
      aria-labelledby={labelledBy}
      aria-describedby={describedBy}
      {...marks({ steps, unasked })}
      onMouseDown={keepFocusOnMouseDown}
      onClick={event => {
        if (event.target === event.currentTarget) onBackdropClick?.()
      }}
      onCancel={event => event.preventDefault()}
    >
      <DialogAround value={ref}>
        <div className="dialog-body">
          {children}
          <DroppedLine />
        </div>
        <DialogKeys onKey={onKey} />
      </DialogAround>
    </dialog>
  )
}

const DialogKeys = ({ onKey }: Pick<ModalDialogProps, 'onKey'>) => {
  useWindowKeys(event => {
    if (event.defaultPrevented) return
    // Left to the browser, Escape would close the dialog without asking who opened it.
    if (event.key === 'Escape') event.preventDefault()
    onKey(event)
  })
  return null
}

/** Says that something was typed which goes nowhere, until another key is pressed. */
const DroppedLine = () => {
  const around = use(DialogAround)
  const [isShown, show] = useState(false)
  useEffect(() => onDropped(what => show(what === 'typed' && topmostDialog() === around?.current)), [around])
  useWindowKeys(() => show(false), { active: isShown })
  return isShown && <ErrorLine>{t('keys.dropped')}</ErrorLine>
}

interface ConfirmDrawerProps {
  title: string
  body: string
  confirmLabel: string
  cancelLabel: string
  onConfirm: () => void
  onCancel: () => void
  tone?: 'danger' | 'proceed'
}

/** A question with two answers. */
export const ConfirmDrawer = ({
  title,
  body,
  confirmLabel,
  cancelLabel,
  onConfirm,
  onCancel,
  tone = 'danger',
}: ConfirmDrawerProps) => {
  const id = useId()
  const confirm = useRef<HTMLButtonElement>(null)
  const [scanned, sayScanned] = useState(false)
  useRefusedScan(() => sayScanned(true))

  const onKey = (event: KeyboardEvent) => {
    if (event.key === 'Escape') onCancel()
    if (event.key !== 'Enter') return
    event.preventDefault()
    const button = event.target instanceof HTMLButtonElement ? event.target : confirm.current
    if (button === confirm.current) onConfirm()
    else button?.click()
  }

  return (
    <ModalDialog
      className="dialog"
      role="alertdialog"
      labelledBy={`${id}-title`}
      describedBy={`${id}-body`}
      initialFocus={confirm}
      onKey={onKey}
      onBackdropClick={onCancel}
    >
      <header className={`dialog-head dialog-head-${tone}`}>
        <span className="badge-round">
          <Icon name={tone === 'danger' ? 'alert' : 'check'} size={24} />
        </span>
        <h2 id={`${id}-title`}>{title}</h2>
        <p id={`${id}-body`}>{body}</p>
      </header>
      {scanned && <ErrorLine>{t('scan.answerFirst')}</ErrorLine>}
      <footer className="dialog-actions">
        <button type="button" className="button" onClick={onCancel}>
          {cancelLabel}
          <KeyCap>Esc</KeyCap>
        </button>
        <button
          ref={confirm}
          type="button"
          className={`button ${tone === 'danger' ? 'button-danger' : 'button-go'}`}
          onClick={onConfirm}
        >
          {confirmLabel}
          <KeyCap>Enter</KeyCap>
        </button>
      </footer>
    </ModalDialog>
  )
}
