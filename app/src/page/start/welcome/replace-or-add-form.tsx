/*
 * Asks whether this PC replaces one of the pharmacy's PCs or joins them as a new one, and sends
 * that decision to the device. One string of state holds the pick, and the PC found by it decides
 * the button's label, the explanation, the name box and the form of the call. A name can be given
 * only when adding. Below the form, each business offers to add another pharmacy, which goes to
 * the parent without a call.
 */
import { PC_NAME_MAX, pcNameOf } from '@corvessa/domain-core/rules'
import { type SyntheticEvent, useState } from 'react'
import type { ListedPc, OwnerBusiness, ReplaceOrAdd } from '../../../shared/device-setup.ts'
import { t } from '../../../shared/texts/index.ts'
import { TIME_ZONE } from '../../kit/formats/country.ts'
import { formatDayAt, formatTime } from '../../kit/formats/days.ts'
import { Choice } from '../../kit/inputs/choices.tsx'
import { useDeviceStep } from '../../kit/inputs/device-step.ts'
import { Icon } from '../../kit/inputs/icon.tsx'
import { unseenForThreeDays } from '../../kit/reads/pcs-list.ts'
import { pcDisplayName, pcPrefixLabel } from '../../words/pcs.ts'
import { FormField } from './form-field.tsx'
import { PanelFoot } from './panel-foot.tsx'

interface ReplaceOrAddFormProps {
  status: ReplaceOrAdd
  onLeave: () => void
  onAdding: (business: OwnerBusiness) => void
}

/**
 * Stands for adding in the state that otherwise holds a `deviceId`. It must never equal the id of
 * a listed PC, or adding would turn into replacing that PC.
 */
const ADD_PC_CHOICE = ''

/**
 * Renames `receiptPrefix` to `prefix` for the helpers that word a PC's name and its prefix.
 */
const namedPc = ({ deviceId, receiptPrefix, name }: ListedPc) => ({ deviceId, prefix: receiptPrefix, name })

/** Asks whether this PC takes the place of one of the pharmacy's PCs, or is added to them. */
export const ReplaceOrAddForm = ({ status, onLeave, onAdding }: ReplaceOrAddFormProps) => {
  const { pcs, suggested, checkedAt, businesses } = status
  const step = useDeviceStep()
  // Adding is picked at the start when no PC is suggested. `choice` repeats this fallback for the
  // focus and the tag, so change them together. The tag stays with the suggestion when the pick
  // moves away from it.
  const [picked, setPicked] = useState(suggested ?? ADD_PC_CHOICE)
  const [typed, setTyped] = useState('')
  // Undefined when adding is picked. The rest of the form tests this and not `picked`.
  const replaced = pcs.find(({ deviceId }) => deviceId === picked)
  const replacedName = replaced && pcDisplayName(namedPc(replaced))

  const submit = (event: SyntheticEvent) => {
    event.preventDefault()
    if (step.busy) return
    // Returns before the name is looked at, so a text typed earlier, while adding was picked, is
    // neither checked nor sent.
    if (replaced) return void step.ask({ kind: 'replaceOrAdd', replaces: replaced.deviceId })
    const name = typed.trim()
    // The name is optional: nothing, or only spaces, passes without a check. Any other text must
    // be one that `pcNameOf` accepts, or the form says so and sends nothing.
    if (name !== '' && pcNameOf(name) === null) return step.say(t('replace.nameNeeds', { max: PC_NAME_MAX }))
    // Without a name the key is left out altogether, not sent as an empty text. "  Till 2 " is
    // sent as "Till 2".
    void step.ask({ kind: 'replaceOrAdd', replaces: null, ...(name !== '' && { name }) })
  }

  const choice = (value: string) => ({
    group: 'pc',
    picked: picked === value,
    first: value === (suggested ?? ADD_PC_CHOICE),
    tag: value === (suggested ?? ADD_PC_CHOICE) ? t('replace.suggested') : undefined,
    // Clears the notice as well, since a complaint about the name means nothing once a PC is
    // picked to be replaced.
    onPick: () => {
      setPicked(value)
      step.say(null)
    },
  })

  const submitLabel = replacedName ? t('replace.submitReplace', { name: replacedName }) : t('replace.submitAdd')
  return (
    <form className="welcome-form" ref={step.form} onSubmit={submit}>
      <header>
        <h1>{t('replace.title')}</h1>
        <p className="intro">{t('replace.intro')}</p>
      </header>
      <fieldset className="list choices" disabled={step.busy} aria-label={t('replace.title')}>
        {pcs.map(pc => (
          <Choice
            key={pc.deviceId}
            {...choice(pc.deviceId)}
            name={t('replace.replacePc', { name: pcDisplayName(namedPc(pc)) })}
          >
            <PcFacts pc={pc} checkedAt={checkedAt} />
          </Choice>
        ))}
        <Choice {...choice(ADD_PC_CHOICE)} name={t('replace.add')}>
          {t('replace.addMeta')}
        </Choice>
      </fieldset>
      <p aria-live="polite">{replacedName ? t('replace.whatReplace', { name: replacedName }) : t('replace.whatAdd')}</p>
      {!replaced && (
        <FormField
          label={t('replace.nameLabel')}
          placeholder={t('replace.namePlaceholder')}
          help={t('replace.nameHelp', { max: PC_NAME_MAX })}
          problem={undefined}
          disabled={step.busy}
          value={typed}
          onChange={text => {
            // The text is kept in the form and not in the box, so it is still there when the Owner
            // picks a PC and then goes back to adding.
            setTyped(text)
            step.say(null)
          }}
        />
      )}
      <PanelFoot
        step={step}
        warns
        submit={step.busy ? t('ownerSignIn.submitting') : submitLabel}
        back={{ label: t('replace.back'), go: () => step.leave(onLeave) }}
      />
      {businesses.map(business => (
        <p key={business.businessId} className="offer">
          {t('replace.anotherQuestion', { business: business.name })}
          <button type="button" className="button" disabled={step.busy} onClick={() => onAdding(business)}>
            <Icon name="plus" />
            {t('replace.anotherAction')}
          </button>
        </p>
      ))}
    </form>
  )
}

/** The receipt prefix of a PC and when it was last seen, which tell a PC in use from one that stands in a cupboard. */
const PcFacts = ({ pc, checkedAt }: { pc: ListedPc; checkedAt: number }) => {
  // Null means never seen, which gets its own text, as there is no time to format. The warning tag
  // is worked out separately, against `checkedAt` from the status and not the clock at the time of
  // drawing.
  const { lastSeenAt } = pc
  const prefix = pcPrefixLabel(namedPc(pc))
  return (
    <>
      {prefix && <span>{prefix}</span>}
      {lastSeenAt === null ? (
        <span>{t('settings.mainPc.neverSeen')}</span>
      ) : (
        <span>
          {t('replace.lastSeen', {
            date: formatDayAt(lastSeenAt, TIME_ZONE),
            time: formatTime(lastSeenAt, TIME_ZONE),
          })}
        </span>
      )}
      {unseenForThreeDays({ on: false, lastSeenAt }, checkedAt) && (
        <span className="tag tag-warn">{t('settings.mainPc.notSeen', { days: 3 })}</span>
      )}
    </>
  )
}
