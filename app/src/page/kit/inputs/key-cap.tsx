/**
 * The key that does what the control beside it does. It is drawn by the style sheet, so that it is no part of the
 * control's name for who hears the screen or speaks to it.
 */
export const KeyCap = ({ children }: { children: string }) => (
  <span className="key-cap" data-shows={children} aria-hidden="true" />
)
