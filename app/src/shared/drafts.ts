/** The screens whose work in progress is kept. */
export const DRAFT_KINDS = ['delivery', 'purchaseOrder'] as const
export type DraftKind = (typeof DRAFT_KINDS)[number]

export interface DraftRequest {
  type: 'read' | 'keep' | 'clear'
  draft: DraftKind
  /** The form, as the screen wants it back. */
  body?: unknown
}
