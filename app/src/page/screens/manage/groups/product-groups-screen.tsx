import { PRODUCT_GROUP_NAME_MAX } from '@corvessa/domain-core/rules'
import { useEffect, useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { t } from '../../../../shared/texts/index.ts'
import { errorCodeOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { errorMessage } from '../../../kit/formats/labels.ts'
import { focusSearch } from '../../../kit/inputs/focus.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { ErrorLine } from '../../../kit/inputs/notice.tsx'
import { useForm } from '../../../kit/inputs/use-form.ts'
import { marks } from '../../../kit/keys/marks.ts'
import { ReadPlace } from '../../../kit/reads/read-place.tsx'
import { remembers, useScreenMemory } from '../../../kit/reads/screen-memory.ts'
import { groupCountText } from '../../../words/product-groups.ts'
import { GroupDetail } from './group-detail.tsx'
import { type Groups, type ProductGroup, useGroups } from './use-groups.ts'
import './groups.css'

const SELECTED = remembers<string | null>('groups.selected', null)

/** The product groups: the pills above the tiles of the sale screen. Only people who may change them can open it. */
export const ProductGroupsScreen = () => {
  const groups = useGroups()
  const [selected, select] = useScreenMemory(SELECTED)
  /** Its line for a problem also says why a group couldn't be moved. */
  const adding = useForm({ name: '' }, { otherProblem: 'groups.saveFailed', boxOf: () => 'name' })
  /** Kept outside of the group's details: another PC may have deleted the group that the problem is about. */
  const [detailProblem, sayOfDetail] = useState<string | null>(null)
  const detail = useRef<HTMLElement>(null)
  const shown = groups.read.value?.find(({ groupId }) => groupId === selected) ?? groups.read.value?.[0]

  const shownId = shown?.groupId

  /** Puts the focus into the search for products, if the element that had it is gone, or was the tab that led here. */
  const toSearch = () => {
    const focused = document.activeElement
    if (detail.current && (focused === document.body || focused?.role === 'tab')) focusSearch(detail.current)
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: another group is the reason
  useEffect(() => {
    toSearch()
    // The first group is shown without being picked. It stays when another one becomes the first.
    if (shownId !== undefined) select(shownId)
  }, [shownId])

  /** Whoever does something else has read what was refused before. */
  const sayAnew = (ofDetail: string | null = null) => {
    adding.say(null)
    sayOfDetail(ofDetail)
  }

  const show = (groupId: string | null) => {
    sayAnew()
    select(groupId)
  }

  const move = (groupId: string, step: -1 | 1) => {
    sayAnew()
    groups.move(groupId, step).catch(error => adding.say(errorMessage(errorCodeOf(error), 'groups.saveFailed')))
  }

  return (
    <div className="sides wide-panel">
      <section className="side-ground">
        <header className="place-head">
          <div>
            <h1>{t('groups.title')}</h1>
            <p className="intro">{t('groups.intro')}</p>
          </div>
        </header>
        <AddGroup form={adding} groups={groups} onAdded={show} />
        <ReadPlace read={groups.read}>
          {all =>
            all.length === 0 ? (
              <div className="list">
                <p className="empty-place">{t('groups.none')}</p>
              </div>
            ) : (
              <ol className="list groups-list" aria-label={t('groups.list')}>
                {all.map((group, place) => (
                  <GroupRow
                    key={group.groupId}
                    group={group}
                    place={place}
                    last={place === all.length - 1}
                    shown={group === shown}
                    onShow={() => show(group.groupId)}
                    onMove={step => move(group.groupId, step)}
                  />
                ))}
              </ol>
            )
          }
        </ReadPlace>
      </section>
      <aside className="side-paper" ref={detail}>
        {shown ? (
          <GroupDetail
            key={shown.groupId}
            group={shown}
            groups={groups}
            problem={detailProblem}
            onProblem={sayAnew}
            onDeleted={() => show(null)}
            onOver={toSearch}
          />
        ) : (
          <p className="empty-place">{t('groups.pick')}</p>
        )}
      </aside>
    </div>
  )
}

interface AddGroupProps {
  form: ReturnType<typeof useForm<{ name: string }>>
  groups: Groups
  onAdded: (groupId: string) => void
}

const AddGroup = ({ form, groups, onAdded }: AddGroupProps) => {
  const name = form.typed.name.trim()
  const { value, readOnly, invalid, onChange } = form.box('name')
  /**
   * The id of the new group. It stays the same as long as the name does, so that the group is added once, however often it is
   * sent.
   */
  // biome-ignore lint/correctness/useExhaustiveDependencies: another name is another group
  const groupId = useMemo(() => crypto.randomUUID(), [name])

  const add = () =>
    form.send(
      () => groups.write(() => writerClient.execute({ type: 'addProductGroup', groupId, name })),
      () => {
        form.forget()
        onAdded(groupId)
      },
    )

  return (
    <form
      ref={form.formRef}
      onSubmit={event => {
        event.preventDefault()
        if (name !== '') add()
      }}
    >
      <div className="groups-add">
        <input
          className="field"
          name="name"
          aria-label={t('groups.addLabel')}
          placeholder={t('groups.addPlaceholder')}
          autoComplete="off"
          spellCheck={false}
          maxLength={PRODUCT_GROUP_NAME_MAX}
          aria-invalid={invalid}
          readOnly={readOnly}
          value={value}
          onChange={event => onChange(event.target.value)}
        />
        <button type="submit" className="button" disabled={form.busy || name === ''}>
          <Icon name="plus" />
          {t('groups.add')}
        </button>
      </div>
      <ErrorLine>{form.problem}</ErrorLine>
    </form>
  )
}

interface GroupRowProps {
  group: ProductGroup
  place: number
  last: boolean
  shown: boolean
  onShow: () => void
  onMove: (step: -1 | 1) => void
}

const GroupRow = ({ group: { name, products, starter }, place, last, shown, onShow, onMove }: GroupRowProps) => (
  <li className="row">
    <button type="button" className="groups-pick" aria-pressed={shown} onClick={onShow}>
      <span className="help">{place + 1}</span>
      <b>{name}</b>
      {starter && <span className="tag">{t('groups.starter')}</span>}
      <span className="help groups-size">{groupCountText(products)}</span>
    </button>
    <MoveButton label={t('groups.moveUp', { name })} icon="arrowUp" off={place === 0} onPress={() => onMove(-1)} />
    <MoveButton label={t('groups.moveDown', { name })} icon="arrowDown" off={last} onPress={() => onMove(1)} />
  </li>
)

interface MoveButtonProps {
  label: string
  icon: 'arrowUp' | 'arrowDown'
  off: boolean
  onPress: () => void
}

/** Keeps the focus when its group moves, so that pressing again moves the same group on. */
const MoveButton = ({ label, icon, off, onPress }: MoveButtonProps) => (
  <button
    type="button"
    className="button button-quiet groups-move"
    aria-label={label}
    title={label}
    aria-disabled={off}
    {...marks({ movesRow: true })}
    onClick={({ currentTarget }) => {
      if (!off) flushSync(onPress)
      currentTarget.focus()
    }}
  >
    <Icon name={icon} />
  </button>
)
