/** The names of PCs. */

import { t } from '../../shared/texts/index.ts'
import type { NamedPc, PcList } from '../../shared/writer-requests.ts'

export const pcFallbackName = ({ prefix, deviceId }: NamedPc): string =>
  t('settings.mainPc.pc', { name: prefix ?? deviceId.slice(0, 8) })

export const pcDisplayName = (pc: NamedPc): string => pc.name ?? pcFallbackName(pc)

/** The label shown beside a PC that has a name of its own. */
export const pcPrefixLabel = (pc: NamedPc): string | null => (pc.name && pc.prefix ? pcFallbackName(pc) : null)

export const pcNameWithPrefix = (pc: NamedPc): string => {
  const prefix = pcPrefixLabel(pc)
  return prefix ? t('pcs.nameAndPrefix', { name: pcDisplayName(pc), prefix }) : pcDisplayName(pc)
}

/**
 * Finds the names of a PC by its id, also of a retired one. Names that the list lacks are taken from `earlier`, which older
 * records tell.
 */
export const pcLookup = (list: PcList | null, earlier: readonly NamedPc[] = []): ((deviceId: string) => NamedPc) => {
  const known = new Map(earlier.map(pc => [pc.deviceId, pc]))
  for (const { deviceId, prefix, name } of [...(list?.retired ?? []), ...(list?.pcs ?? [])]) {
    const before = known.get(deviceId)
    known.set(deviceId, { deviceId, prefix: prefix ?? before?.prefix ?? null, name: name ?? before?.name ?? null })
  }
  return deviceId => known.get(deviceId) ?? { deviceId, prefix: null, name: null }
}
