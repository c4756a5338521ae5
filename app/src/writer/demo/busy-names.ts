const FIRST_NAMES = [
  ...['Kofi', 'Esi', 'Kwame', 'Akosua', 'Yaw', 'Abena', 'Kwabena', 'Adwoa', 'Kojo', 'Afia', 'Kwaku', 'Yaa', 'Fiifi'],
  'Efua',
]
const FAMILY_NAMES = ['Boateng', 'Owusu', 'Asante', 'Addo', 'Appiah', 'Osei', 'Tetteh', 'Quaye', 'Ofori', 'Amoah']

/** A different name for each number. Once all names have been used together, a figure follows. */
export const personName = (at: number): string => {
  const round = Math.floor(at / FIRST_NAMES.length)
  const name = `${FIRST_NAMES[at % FIRST_NAMES.length]} ${FAMILY_NAMES[round % FAMILY_NAMES.length]}`
  const again = Math.floor(round / FAMILY_NAMES.length)
  return again === 0 ? name : `${name} ${again + 1}`
}

/** Counts from 1, with leading zeros. */
export const numbered = (at: number, digits: number): string => String(at + 1).padStart(digits, '0')

export const mobileNumber = (at: number): string => `024 ${numbered(at, 3)} ${4000 + at}`
