/*
 * Lets a PC be given a new name in a drawer. The typed text is first turned into a valid name by
 * pcNameOf, then sent as a namePc request, and the name that was saved goes to onNamed. A refusal
 * from either step is shown at the name box, in words from the same place.
 */
import { PC_NAME_MAX, pcNameOf } from '@corvessa/domain-core/rules'
import { t } from '../../../../shared/texts/index.ts'
import type { Pc } from '../../../../shared/writer-requests.ts'
import { errorCodeOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { Field } from '../../../kit/inputs/field.tsx'
import { FormDrawer } from '../../../kit/inputs/form-drawer.tsx'
import { refuseForm } from '../../../kit/inputs/sending.ts'
import { useForm } from '../../../kit/inputs/use-form.ts'
import { pcDisplayName } from '../../../words/pcs.ts'

interface RenamePcFormProps {
  pc: Pc
  onNamed: (name: string) => void
  onCancel: () => void
}

const nameNeeds = () => t('pcs.nameNeeds', { max: PC_NAME_MAX })

/**
 * The two codes for a bad name give the same sentence as the check before sending. A code not
 * listed gets the general text that the name wasn't saved.
 */
const refusalText = (code: string): string => {
  switch (code) {
    case 'invalidPcName':
    case 'invalidText':
      return nameNeeds()
    case 'unknownPc':
      return t('pcs.nameGone')
    case 'notPermitted':
    case 'notSignedIn':
      return t('pcs.nameOwnersOnly')
    default:
      return t('pcs.nameNotSaved')
  }
}

export const RenamePcForm = ({ pc, onNamed, onCancel }: RenamePcFormProps) => {
  const form = useForm({ name: pc.name ?? '' }, { meanwhile: 'keysAreDropped' })
  const save = () =>
    form.send(async () => {
      // A nullish result means that the text can't be a name, so nothing is sent. Both this step
      // and the catch below count on refuseForm breaking off the send; otherwise a refused name
      // would still be returned as saved.
      const name = pcNameOf(form.typed.name) ?? refuseForm(nameNeeds(), 'name')
      await writerClient
        .execute({ type: 'namePc', deviceId: pc.deviceId, name })
        .catch(error => refuseForm(refusalText(errorCodeOf(error)), 'name'))
      // This is the name as pcNameOf made it, which can differ from what was typed.
      return name
    }, onNamed)

  return (
    <FormDrawer
      form={form}
      title={t('pcs.renameTitle', { name: pcDisplayName(pc) })}
      intro={pc.prefix ? t('pcs.renameBody', { prefix: pc.prefix }) : t('pcs.renameBodyNoPrefix')}
      confirmLabel={t('pcs.saveName')}
      busyLabel={t('pcs.naming')}
      cancelLabel={t('pcs.keepName')}
      onConfirm={save}
      onCancel={onCancel}
      onBackdropClick={() => {
        // A click beside the drawer doesn't close it while the request is under way.
        if (!form.busy) onCancel()
      }}
    >
      <Field
        label={t('pcs.nameLabel')}
        placeholder={t('pcs.namePlaceholder')}
        help={t('pcs.nameHelp', { max: PC_NAME_MAX })}
        {...form.box('name')}
      />
    </FormDrawer>
  )
}
