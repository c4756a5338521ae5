/** How much may be written about a supplier, a payment or an order, counted without the blanks around it. */
export const SUPPLIER_NAME_MAX = 80
export const SUPPLIER_PHONE_MAX = 20
export const SUPPLIER_NOTES_MAX = 200
export const SUPPLIER_REFERENCE_MAX = 64

/** Cash from this PC's till, other cash, MoMo, and bank or cheque. */
export const SUPPLIER_PAYMENT_METHODS = ['till', 'cash', 'momo', 'bank'] as const

export const PURCHASE_ORDER_LINES_MAX = 100
export const PURCHASE_ORDER_NOTE_MAX = 200
