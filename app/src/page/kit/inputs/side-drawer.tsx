import { type ReactNode, type RefObject, useId } from 'react'
import { ModalDialog } from './dialogs.tsx'
import { Icon, type IconName } from './icon.tsx'
import { KeyCap } from './key-cap.tsx'

interface SideDrawerProps {
  icon: IconName
  title: string
  subtitle?: string
  backLabel: string
  busy: boolean
  onBack: () => void
  /** Gets every key that no control took. */
  onKey: (event: KeyboardEvent) => void
  initialFocus?: RefObject<HTMLElement | null>
  steps?: string
  /** The two sides. */
  children: ReactNode
}

/** A drawer with two sides. A press beside it doesn't close it. */
export const SideDrawer = ({
  icon,
  title,
  subtitle,
  backLabel,
  busy,
  onBack,
  onKey,
  initialFocus,
  steps,
  children,
}: SideDrawerProps) => {
  const id = useId()
  return (
    <ModalDialog className="dialog drawer" labelledBy={id} {...{ initialFocus, onKey, steps }}>
      <header className="drawer-head">
        <h1 id={id}>
          <Icon name={icon} size={22} />
          {title}
        </h1>
        {subtitle && <p className="help">{subtitle}</p>}
        <button type="button" className="button" disabled={busy} onClick={onBack}>
          {backLabel}
          <KeyCap>Esc</KeyCap>
        </button>
      </header>
      <div className="sides">{children}</div>
    </ModalDialog>
  )
}
