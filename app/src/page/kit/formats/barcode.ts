import { normalizeGtin } from '@corvessa/domain-core/rules'

export const isBarcode = (text: string): boolean => normalizeGtin(text.trim()) !== null
