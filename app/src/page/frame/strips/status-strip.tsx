import { type ReactNode, useState } from 'react'
import { keepFocusInScreen } from '../../kit/inputs/focus.ts'
import { Icon, type IconName } from '../../kit/inputs/icon.tsx'
import './status-strip.css'

interface StatusStripProps {
  icon: IconName
  title: string
  text: ReactNode
  /** "warning" asks for something to be seen to, "alert" for something that may be lost. */
  look?: 'calm' | 'warning' | 'alert'
  /** Buttons, if there are any. They look quiet here: the screen below has the next step. */
  children?: ReactNode
  /** Without it the strip can't be put away. */
  close?: { label: string; onClose: () => void } | undefined
}

/** One line under the top bar: what this PC does in the background, and what that means for selling. */
export const StatusStrip = ({ icon, title, text, look = 'calm', children, close }: StatusStripProps) => (
  // biome-ignore lint/a11y/noStaticElementInteractions: it only minds where the focus is
  <div className="strip" data-look={look} onMouseDown={keepFocusInScreen}>
    <Icon name={icon} />
    <p role="status">
      <b>{title}</b> <span>{text}</span>
    </p>
    {children}
    {close && (
      <button
        type="button"
        className="button strip-close"
        title={close.label}
        aria-label={close.label}
        onClick={close.onClose}
      >
        <Icon name="close" />
      </button>
    )}
  </div>
)

/** Puts a strip away for as long as its key stays the same. With a null key there is nothing to put away. */
export const useStripHide = (key: string | null): { hidden: boolean; hide: (() => void) | undefined } => {
  const [hiddenKey, setHiddenKey] = useState<string | null>(null)
  return {
    hidden: key !== null && key === hiddenKey,
    hide: key === null ? undefined : () => setHiddenKey(key),
  }
}
