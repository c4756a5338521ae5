/** What the top bar and the sale need to know of this PC's till and of the pharmacist on duty. */
import { writerClient } from '../clients/writer-client.ts'
import { useFreshRead } from '../reads/fresh-read.ts'

const { query } = writerClient

/** A till that can't be read counts as closed; opening one that is open goes on with it. */
const readTill = () => query({ type: 'tillSession' }).catch(() => null)

const readSettings = async () => {
  const { paymentLayout, requirePharmacistForClassA } = await query({ type: 'pharmacySettings' })
  return { paymentLayout, requirePharmacistForClassA }
}

export const useCounter = () => {
  const till = useFreshRead(readTill)
  const settings = useFreshRead(readSettings)
  const duty = useFreshRead(async () => ({ pharmacist: await query({ type: 'pharmacistOnDuty' }) }))
  return { till, settings, duty }
}

export type Counter = ReturnType<typeof useCounter>
