import { type RefObject, useLayoutEffect, useState } from 'react'

interface RowWidths {
  room: number
  more: number
  gap: number
  items: readonly number[]
}

/** How many items fit into the room: all, or as many as leave room for the button that opens the rest. */
export const itemsThatFit = ({ room, more, gap, items }: RowWidths): number => {
  for (let count = items.length; count > 0; count--) {
    const standing = items.slice(0, count).reduce((sum, width) => sum + width, gap * (count - 1))
    if (standing + (count < items.length ? gap + more : 0) <= room) return count
  }
  return 0
}

/**
 * How many of a row's items fit, measured before the row is drawn. `ruler` is an unseen copy of the row: every item, then
 * twice the button that opens the rest, once as it is and once with the current item's name, which is wider. `current` is
 * the place of the current item. `shown` is the text of all items: when it changes, the row is measured anew.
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
      const count = itemsThatFit({ room, more, gap, items: widths })
      setFitting(current < count ? count : itemsThatFit({ room, more: Math.max(more, named), gap, items: widths }))
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(measuredBar)
    observer.observe(measuredRuler)
    return () => observer.disconnect()
  }, [bar, ruler, current, shown])

  return fitting
}
