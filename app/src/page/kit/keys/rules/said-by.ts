import { markOf } from '../marks.ts'

/** A button, box or dialog, and what a person can read there before they press it. */
export interface Said {
  place?: Element | null | undefined
  /** Of a button. One with an icon alone, such as the cross of a line, says its label. */
  text: string | false
  isOn?: string | null | undefined
  warns?: string | undefined
}

export const saidBy = (place: Element | null | undefined): Said => ({
  place,
  text: place instanceof HTMLButtonElement && `${place.ariaLabel} ${place.textContent}`,
  isOn: place?.ariaPressed,
  warns: markOf(place, 'warns'),
})

export const isSame = (one: Said, other: Said): boolean =>
  one.place === other.place && one.text === other.text && one.isOn === other.isOn && one.warns === other.warns
