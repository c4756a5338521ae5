/**
 * The key that presses the control beside it. The style sheet draws it, so that a screen reader doesn't read it as part of
 * the control's name.
 */
export const KeyCap = ({ children }: { children: string }) => (
  <span className="key-cap" data-shows={children} aria-hidden="true" />
)
