import { digitOf } from '../../kit/keys/digit.ts'
import { useWindowKeys } from '../../kit/keys/use-window-keys.ts'

/** Calls `onPlace` for Alt and a digit, which pick the product or the pack at that place of a dialog. */
export const PlaceKeys = ({ onPlace }: { onPlace: (place: number) => void }) => {
  useWindowKeys(event => {
    const digit = event.altKey ? digitOf(event) : 0
    if (digit === 0) return
    event.preventDefault()
    onPlace(digit - 1)
  })
  return null
}
