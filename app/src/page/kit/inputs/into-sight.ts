/** As the `ref` of what is marked in a list, or of what opens: all around it scrolls no further than it must. */
export const intoSight = (marked: HTMLElement | null): void => marked?.scrollIntoView({ block: 'nearest' })
