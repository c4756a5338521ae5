/**
 * The window is a program's, and the browser that shows it stays out of sight: its own keys and menus open its tools,
 * reload, print, zoom, or end the program without a question. This runs in every document of the window before all
 * other scripts. It is sent as source text, so it uses nothing from outside itself but types.
 */
export const keepBrowserOut = (): void => {
  /**
   * The keys that the browser may act on, by the keys that are held down with them: those that write, correct and move about in
   * a text, open a list of choices, and close the window. Any other key only reaches the page, also one for which a later
   * browser has a new use.
   */
  const allowed: Record<string, RegExp> = {
    '': /^(?!F\d|Browser|Alt$)/,
    'Shift+': /^(?!F\d|Browser|Alt$|Escape$)/,
    'Ctrl+': /^([acvxyz]|Arrow\w+|Home|End|Backspace|Delete|Insert)$/i,
    'Ctrl+Shift+': /^([vz]|Arrow\w+|Home|End)$/i,
    'Alt+': /^(F4|ArrowUp|ArrowDown)$/,
    // Windows reports AltGr as Ctrl and Alt. Some keyboards write "@" with it.
    'Ctrl+Alt+': /^.$/u,
    'Ctrl+Alt+Shift+': /^.$/u,
  }

  const keepKeyFromBrowser = (event: KeyboardEvent) => {
    const { key, ctrlKey, altKey, shiftKey, isTrusted } = event
    const held = `${ctrlKey ? 'Ctrl+' : ''}${altKey ? 'Alt+' : ''}${shiftKey ? 'Shift+' : ''}`
    if (!isTrusted || allowed[held]?.test(key)) return
    event.preventDefault()
    // The page finds the key untouched, and can mark it as taken itself.
    let taken = false
    const take = () => {
      taken = true
    }
    Object.defineProperties(event, { defaultPrevented: { get: () => taken }, preventDefault: { value: take } })
  }
  // Listens before any part of the page, which could keep a key from later listeners.
  window.addEventListener('keydown', keepKeyFromBrowser, true)
  window.addEventListener('keyup', keepKeyFromBrowser, true)

  const prevent = (event: Event) => event.preventDefault()
  window.addEventListener('contextmenu', prevent, true)
  const noZoom = (event: WheelEvent) => {
    if (event.ctrlKey) event.preventDefault() // Ctrl may have been pressed in another window, so no key told of it
  }
  window.addEventListener('wheel', noZoom, { capture: true, passive: false })
  // A file dropped on the window would take the page's place.
  for (const kind of ['dragover', 'drop']) window.addEventListener(kind, prevent)
}
