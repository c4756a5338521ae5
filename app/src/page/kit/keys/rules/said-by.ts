import { markOf } from '../marks.ts'

/** A button, box or dialog, and what a person can read there before they press it. */
export type Said = readonly unknown[]

export const saidBy = (place: Element | null | undefined): Said => [
  place,
  // One with an icon alone, such as the cross of a line, says its label.
  place instanceof HTMLButtonElement && `${place.ariaLabel} ${place.textContent}`,
  place?.ariaPressed,
  markOf(place, 'warns'),
]

export const isSame = (one: Said, other: Said): boolean => one.every((part, at) => part === other[at])
