/** The longest name and phone number of a customer who buys on credit, without the blanks around them. */
export const CREDIT_ACCOUNT_NAME_MAX = 80
export const CREDIT_ACCOUNT_PHONE_MAX = 20
