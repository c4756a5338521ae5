/** The till of this PC, the settings and the pharmacist on duty, read together for the top bar and the sale. */
import { writerClient } from '../kit/clients/writer-client.ts'
import { useRead } from '../kit/reads/use-read.ts'

const { query } = writerClient

const readTill = () => query({ type: 'tillSession' })

const readSettings = async () => {
  const { paymentLayout, requirePharmacistForClassA } = await query({ type: 'pharmacySettings' })
  return { paymentLayout, requirePharmacistForClassA }
}

export type Till = Awaited<ReturnType<typeof readTill>>

export const useCounter = () => ({
  /** One that could never be read counts as closed: opening one that is open goes on with it. */
  till: useRead(readTill),
  settings: useRead(readSettings),
  /** Nobody on duty is an answer too: `value` is null only until there is one. */
  duty: useRead(async () => ({ pharmacist: await query({ type: 'pharmacistOnDuty' }) })),
})

export type Counter = ReturnType<typeof useCounter>
