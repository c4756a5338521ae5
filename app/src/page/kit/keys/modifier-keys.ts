/** Notes at the page's root whether Alt and Control are held down: the keys that go with them show only then (`KeyCap`). */
const note = (alt: boolean, ctrl: boolean): void => {
  document.documentElement.toggleAttribute('data-alt', alt)
  document.documentElement.toggleAttribute('data-ctrl', ctrl)
}

const hear = ({ type, key, altKey, ctrlKey, isTrusted }: KeyboardEvent): void => {
  const pressed = type === 'keydown'
  // A key that is given back was pressed earlier.
  if (isTrusted) note(key === 'Alt' ? pressed : altKey, key === 'Control' ? pressed : ctrlKey)
}

export const watchModifierKeys = (): void => {
  window.addEventListener('keydown', hear, true)
  window.addEventListener('keyup', hear, true)
  // The release of a key that happens in another window is never heard.
  for (const left of ['blur', 'visibilitychange']) window.addEventListener(left, () => note(false, false))
}
