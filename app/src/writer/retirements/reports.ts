/** An owner reports another PC lost, stolen or no longer used. Their password goes to the cloud, and is kept nowhere. */

import { type CloudClient, SetupError } from '@corvessa/cloud'
import { DomainError } from '@corvessa/domain-core'
import { type DeviceRetirement, fields, isFlag, isOne, isText, maybe } from '@corvessa/domain-core/signed'
import { failureName } from '../../shared/failure-name.ts'
import type { PcReport, PcReported } from '../../shared/retirements.ts'

export interface ReportsDeps {
  cloud: Pick<CloudClient, 'ownerSignIn' | 'retirePc' | 'ownerSignOut'>
  thisPc: string
  pharmacyId: string
  isGenuine(statement: unknown): statement is DeviceRetirement
  /** Records the cloud's statement. */
  heard(statement: unknown): Promise<void>
}

const isReport = fields<PcReport>({
  deviceId: isText,
  reason: isOne('lost', 'stolen', 'unused'),
  retireNow: maybe(isFlag),
  email: isText,
  password: isText,
})

export const openReports =
  ({ cloud, thisPc, pharmacyId, isGenuine, heard }: ReportsDeps) =>
  async (report: unknown): Promise<PcReported> => {
    if (!isReport(report)) throw new Error('Not a report of a PC.')
    const { deviceId, reason, retireNow, email, password } = report
    if (deviceId === thisPc) return refuseReport('refused')

    const retire = async () => {
      const token = await cloud.ownerSignIn(email, password)
      try {
        return await cloud.retirePc(token, pharmacyId, deviceId, reason, retireNow)
      } finally {
        await cloud.ownerSignOut(token).catch(() => {})
      }
    }
    const answer = await retire().catch((error: unknown) => {
      if (!(error instanceof SetupError)) throw error
      const { code } = error.failure
      return refuseReport(code === 'wrongPassword' || code === 'offline' ? code : 'refused')
    })
    // The PC works until the cloud has its records, and is retired then.
    if (answer.state === 'draining') return 'draining'
    const { retirement } = answer
    // The cloud sends the statement again, also after this PC has learnt the key that signed it.
    if (!isGenuine(retirement) || retirement.deviceId !== deviceId) return refuseReport('notRecorded')
    await heard(retirement).catch(error => {
      console.error("writer: couldn't record a PC's retirement", failureName(error))
      return refuseReport('notRecorded')
    })
    return 'retired'
  }

/** The page has a text for each. */
const refuseReport = (code: 'wrongPassword' | 'offline' | 'notRecorded' | 'refused'): never => {
  throw new DomainError(code, code)
}
