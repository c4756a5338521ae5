/** Messages between main, the writer and the page about a new version of the program. */

export type UpdateState =
  | { state: 'none' }
  /** `failedBefore`: the program closed for it once, and opened again without it. */
  | { state: 'ready'; version: string; failedBefore?: true }
  | { state: 'restarting'; version: string }

/** When main asks whether it may install: soon after the start, when somebody asked for it, or when the program quits. */
export type UpdateMoment = 'start' | 'asked' | 'quit'

/** Why the writer doesn't close for an update now. */
export type NotNow = 'tillOpen' | 'writing' | 'recovering' | 'importing' | 'merging' | 'signedIn' | 'backup'

export type UpdateCloseAnswer =
  /** `backup` is the file of the backup that was made before the update. */
  { apply: true; backup: string } | { apply: false; because: NotNow }

export type UpdateView =
  | { state: 'none' }
  | { state: 'restarting'; version: string }
  /** `notNow` says why it wasn't installed when somebody last asked for it, or the program last closed for it. */
  | { state: 'ready'; version: string; tillOpen: boolean; notNow: NotNow | 'failed' | null }
