import { type RefObject, useLayoutEffect, useState } from 'react'
import { tabsThatFit } from '../../screens/navigation.ts'

/**
 * How many of a row's items it has room for, measured before it is drawn: when its size changes, and whenever something
 * in it does. `ruler` holds every item, and then the button of the menu for the rest twice: as it is, and with the
 * current item's name, which makes it wider. `current` is that item's place, `shown` all that the items say.
 */
export const useFittingRow = (
  bar: RefObject<HTMLElement | null>,
  ruler: RefObject<HTMLElement | null>,
  current: number,
  shown: string,
): number => {
  const [fitting, setFitting] = useState(Number.POSITIVE_INFINITY)

  // biome-ignore lint/correctness/useExhaustiveDependencies: what the row shows decides how wide it is
  useLayoutEffect(() => {
    if (!bar.current || !ruler.current) return
    const [measuredBar, measuredRuler] = [bar.current, ruler.current]
    const measure = () => {
      const widths = [...measuredRuler.children].map(child => child.getBoundingClientRect().width)
      const [more = 0, named = 0] = widths.splice(-2)
      const room = measuredBar.getBoundingClientRect().width
      const gap = Number.parseFloat(getComputedStyle(measuredBar).columnGap) || 0
      const count = tabsThatFit({ room, more, gap, tabs: widths })
      setFitting(current < count ? count : tabsThatFit({ room, more: Math.max(more, named), gap, tabs: widths }))
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(measuredBar)
    observer.observe(measuredRuler)
    return () => observer.disconnect()
  }, [bar, ruler, current, shown])

  return fitting
}
