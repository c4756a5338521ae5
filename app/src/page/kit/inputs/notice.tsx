import type { ReactNode } from 'react'
import { Icon, type IconName } from './icon.tsx'

/** What went wrong, said at once. Its place is kept while there is nothing to say, so that nothing moves. */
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

/** What stands in the way, though nothing that was typed is wrong. */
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

/** Why somebody can't change what stands here. */
export const LockedLine = ({ children }: { children: string }) => (
  <p className="noted">
    <Icon name="lock" size={16} />
    {children}
  </p>
)

/** What has been done, and what is left to do about it. */
export const DoneNotice = ({ text, children }: { text: string; children?: ReactNode }) => (
  <div className="done-notice" role="status">
    <p>
      <Icon name="check" />
      {text}
    </p>
    {children}
  </div>
)
