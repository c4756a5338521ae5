import { labelOf } from '../kit/formats/labels.ts'

/** What any PC may change, by its key: the kind of thing, "." and the setting. One that this build doesn't know shows its key. */
export const settingName = (key: string): string => labelOf('setting', key)
