import { isWritten, takesTyping, typeText } from '../text-fields.ts'
import { sayDropped } from './dropped.ts'

/** A `ListToolbar`'s search, and a `FindBox`. */
const SEARCH = 'input[type="search"], .find-box input'

/**
 * Text typed where no box has the focus, as on the button that was pressed last, goes into the nearest search. Where there is
 * none it is dropped.
 */
export const goesToSearch = (event: KeyboardEvent): boolean => {
  const { key, target } = event
  // The browser's own list of choices takes letters by itself.
  if (!isWritten(event) || key === ' ' || takesTyping(target) || target instanceof HTMLSelectElement) return false
  for (let around = target as Element | null; around; around = around.matches('dialog') ? null : around.parentElement) {
    const search = around.querySelector<HTMLInputElement>(SEARCH)
    search?.focus()
    if (!search || document.activeElement !== search) continue
    search.select()
    typeText(key)
    return true
  }
  sayDropped('typed')
  return false
}
