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
  /** A till that could not be read counts as closed. Opening one that is open already does no harm: it goes on. */
  till: useRead(readTill),
  settings: useRead(readSettings),
  /** `pharmacist` is null when nobody is on duty; `value` is null until that has been read. */
  duty: useRead(async () => ({ pharmacist: await query({ type: 'pharmacistOnDuty' }) })),
})

export type Counter = ReturnType<typeof useCounter>
