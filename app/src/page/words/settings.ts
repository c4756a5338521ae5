import { labelOf } from '../kit/formats/labels.ts'

/** The name of a setting, by its key: the kind of thing, "." and the field. A setting without a text shows its key. */
export const settingName = (key: string): string => labelOf('setting', key)
