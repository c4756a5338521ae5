/** As the `ref` of the marked row of a list, or of a part that opens: scrolls it into sight, and no further. */
export const intoSight = (marked: HTMLElement | null): void => marked?.scrollIntoView({ block: 'nearest' })
