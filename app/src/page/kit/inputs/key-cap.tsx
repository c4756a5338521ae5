interface KeyCapProps {
  children: string
  /** It is shown only while that key is held down. */
  goesWith?: 'alt' | 'ctrl'
}

/**
 * The key that presses the control beside it. The style sheet draws it, so that a screen reader doesn't read it as part of
 * the control's name.
 */
export const KeyCap = ({ children, goesWith }: KeyCapProps) => (
  <span className="key-cap" data-shows={children} data-goes-with={goesWith} aria-hidden="true" />
)
