/** The key that does what the control beside it does. The control's own name is enough for who hears the screen. */
export const KeyCap = ({ children }: { children: string }) => (
  <span className="key-cap" aria-hidden="true">
    {children}
  </span>
)
