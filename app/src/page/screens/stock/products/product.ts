/*
 * Holds what the product screens share: the product's type, how one is read, and its tile
 * placements.
 */
import { type RowOf, writerClient } from '../../../kit/clients/writer-client.ts'
import type { IconName } from '../../../kit/inputs/icon.tsx'

export type Product = RowOf<'products'>

export const readProduct = (productId: string): Promise<Product> => writerClient.query({ type: 'product', productId })

/** In the order in which they are offered. */
export const TILE_PLACEMENTS = ['auto', 'pinned', 'hidden'] as const satisfies readonly Product['tile'][]

/**
 * Tied to the tile type, so a new placement won't compile without an entry here. Null means no
 * icon.
 */
export const TILE_PLACEMENT_ICONS = { auto: null, pinned: 'pin', hidden: 'eyeOff' } as const satisfies Record<
  Product['tile'],
  IconName | null
>
