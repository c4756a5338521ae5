import { useWindowKeys } from '../keys/use-window-keys.ts'

export const useF7Print = (print: () => void): void =>
  useWindowKeys(event => {
    if (event.key !== 'F7' || event.ctrlKey || event.altKey || event.metaKey) return
    event.preventDefault()
    print()
  })
