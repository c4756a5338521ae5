/** How much may be written about a customer who buys on credit, counted without the blanks around it. */
export const CREDIT_ACCOUNT_NAME_MAX = 80
export const CREDIT_ACCOUNT_PHONE_MAX = 20
