/** A family's texts: every key begins with the family's name, so no two files can hold the same key. */
export type Family<Name extends string> = Readonly<Record<`${Name}.${string}`, string>>
