import type { ReactNode } from 'react'
import { Icon, type IconName } from './icon.tsx'

/**
 * Says what went wrong. A screen reader reads it out at once. The line keeps its room while it is empty, so that nothing moves.
 */
export const ErrorLine = ({ id, children }: { id?: string; children: string | null }) => (
  <p className="error-line" role="alert" id={id}>
    {children && (
      <>
        <Icon name="alert" size={16} />
        {children}
      </>
    )}
  </p>
)

/** A warning about something that isn't the fault of what was typed. */
export const WarningLine = ({ icon = 'alert', children }: { icon?: IconName; children: string | null }) => (
  <p className="error-line warning-line" role="alert">
    {children && (
      <>
        <Icon name={icon} size={16} />
        {children}
      </>
    )}
  </p>
)

/** Says why this person can't change anything here. */
export const LockedLine = ({ children }: { children: string }) => (
  <p className="noted">
    <Icon name="lock" size={16} />
    {children}
  </p>
)

/** Says that something has been done. `children` stand after the text, as a button for the next step. */
export const DoneNotice = ({ text, children }: { text: string; children?: ReactNode }) => (
  <div className="done-notice" role="status">
    <p>
      <Icon name="check" />
      {text}
    </p>
    {children}
  </div>
)
