/*
 * Offers the PCs as choices for the Main PC, with “none” first and each PC's tag and last sign of
 * life beside it. The value and its changes belong to the caller, who hands them in as `box`.
 */
import { t } from '../../../../shared/texts/index.ts'
import type { PcList } from '../../../../shared/writer-requests.ts'
import { ChoicesField } from '../../../kit/inputs/choices.tsx'
import { PcLabel, PcSeenTag } from '../../../words/pc-tags.tsx'

interface MainPcChoiceProps {
  list: PcList
  /**
   * A value of null is a real choice here: no Main PC.
   */
  box: { value: string | null; readOnly: boolean; onChange: (deviceId: string | null) => void }
}

/** Chooses the Main PC. The chosen one stays in the list even when it has been retired. */
export const MainPcChoice = ({ list: { pcs, checkedAt }, box }: MainPcChoiceProps) => {
  const { value } = box
  // With 'sold' chosen and just 'front' in the list, this is true and adds a last choice for
  // 'sold'. Without it no choice would match the value.
  const gone = value !== null && !pcs.some(({ deviceId }) => deviceId === value)
  return (
    <ChoicesField
      label={t('settings.mainPc.question')}
      choices={[
        { value: null, name: t('settings.mainPc.none'), help: t('settings.mainPc.noneHelp') },
        ...pcs.map(pc => ({
          value: pc.deviceId,
          name: <PcLabel pc={pc} />,
          tag: pc.thisPc ? t('settings.mainPc.thisPc') : undefined,
          help: <PcSeenTag pc={pc} now={checkedAt} />,
        })),
        ...(gone ? [{ value, name: t('settings.mainPc.gone'), help: t('settings.mainPc.goneHelp') }] : []),
      ]}
      {...box}
    />
  )
}
