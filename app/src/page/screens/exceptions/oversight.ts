/** What the exceptions and the activity log share: the names of people and PCs, and times in words. */
import { t } from '../../../shared/texts/index.ts'
import { type AnswerOf, writerClient } from '../../kit/clients/writer-client.ts'
import { TIME_ZONE } from '../../kit/formats/country.ts'
import { dateAndTimeAt } from '../../kit/formats/days.ts'
import { hasSeveralPcs, usePcsList } from '../../kit/reads/pcs-list.ts'
import { useRead } from '../../kit/reads/use-read.ts'
import { pcLookup } from '../../words/pcs.ts'

type LogDevice = Pick<AnswerOf<'activityDevices'>[number], 'deviceId' | 'thisDevice' | 'receiptPrefix' | 'name'>

export type PcOf = ReturnType<typeof pcLookup>

export const dateAndTime = (instant: number) => dateAndTimeAt(instant, TIME_ZONE)

export const whenText = (instant: number): string => {
  const when = dateAndTime(instant)
  return when ? t('exceptions.at', when) : t('date.unknownTime')
}

const logDeviceLabel = ({ deviceId, thisDevice, receiptPrefix: prefix, name }: LogDevice): string => {
  if (!thisDevice) return name ?? t('activity.device.named', { prefix: prefix ?? deviceId.slice(0, 6) })
  if (name) return t('activity.thisDeviceNamed', { name })
  return prefix ? t('activity.thisDevice', { prefix }) : t('activity.thisDeviceNoPrefix')
}

/** The people and PCs to choose from in filters. When they can't be read there are fewer choices; the lists still work. */
export const useOversight = () => {
  const staff = useRead(() => writerClient.query({ type: 'staff' })).value
  const read = useRead(() => writerClient.query({ type: 'activityDevices' })).value
  const devices = read ?? []
  const list = usePcsList()
  const pcOf = pcLookup(
    list,
    devices.map(({ deviceId, receiptPrefix: prefix, name }) => ({ deviceId, prefix, name })),
  )

  const deviceLabel = (deviceId: string): string => {
    const device = devices.find(one => one.deviceId === deviceId)
    const pc = pcOf(deviceId)
    return logDeviceLabel({
      deviceId,
      thisDevice: device?.thisDevice ?? list?.pcs.some(one => one.thisPc && one.deviceId === deviceId) ?? false,
      receiptPrefix: device?.receiptPrefix ?? pc.prefix,
      name: pc.name,
    })
  }

  return {
    pcOf,
    deviceLabel,
    /** Whether to show PCs: with a single one nobody needs to know which it was. */
    showPcs: hasSeveralPcs(list) || devices.length > 1,
    /** The choices of the filter for people; null while they are being read. */
    people: staff?.map(({ staffMemberId, name }) => ({ value: staffMemberId, label: name })) ?? null,
    pcs: read?.map(({ deviceId }) => ({ value: deviceId, label: deviceLabel(deviceId) })) ?? null,
  }
}

export type Oversight = ReturnType<typeof useOversight>
