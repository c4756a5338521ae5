import { PRODUCT_GROUP_NAME_MAX } from '@corvessa/domain-core/rules'
import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { errorCodeOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { errorMessage } from '../../../kit/formats/labels.ts'
import { ConfirmDrawer } from '../../../kit/inputs/dialogs.tsx'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { ErrorLine } from '../../../kit/inputs/notice.tsx'
import { useForm } from '../../../kit/inputs/use-form.ts'
import { groupCountText } from '../../../words/product-groups.ts'
import { GroupProducts } from './group-products.tsx'
import type { Groups, ProductGroup } from './use-groups.ts'

interface GroupDetailProps {
  group: ProductGroup
  groups: Groups
  problem: string | null
  onProblem: (problem: string | null) => void
  onDeleted: () => void
  /** Puts the focus into the search for products, if it was lost. */
  onOver: () => void
}

/** The name of a group, and its products. */
export const GroupDetail = ({ group, groups, problem, onProblem, onDeleted, onOver }: GroupDetailProps) => {
  const { groupId, name, products, starter } = group
  const [doing, start] = useState<'rename' | 'delete' | null>(null)
  const refused = (error: unknown) => onProblem(errorMessage(errorCodeOf(error), 'groups.saveFailed'))

  const open = (what: typeof doing) => {
    onProblem(null)
    start(what)
  }

  const remove = () => {
    open(null)
    groups.write(() => writerClient.execute({ type: 'deleteProductGroup', groupId })).then(onDeleted, refused)
  }

  return (
    <>
      <header className="side-head">
        {doing === 'rename' ? (
          <RenameGroup
            group={group}
            groups={groups}
            onGone={refused}
            onClose={() => {
              start(null)
              queueMicrotask(onOver)
            }}
          />
        ) : (
          <>
            <h1 className="whole-line">{name}</h1>
            <p className="buttons help">
              {groupCountText(products)}
              {starter && <span className="tag">{t('groups.starter')}</span>}
            </p>
            <div className="buttons">
              <button
                type="button"
                className="button"
                aria-label={t('groups.renameLabel', { name })}
                onClick={() => open('rename')}
              >
                <Icon name="pencil" />
                {t('groups.rename')}
              </button>
              <button
                type="button"
                className="button"
                aria-label={t('groups.deleteLabel', { name })}
                onClick={() => open('delete')}
              >
                <Icon name="trash" />
                {t('groups.delete')}
              </button>
            </div>
          </>
        )}
      </header>
      <GroupProducts group={group} groups={groups} problem={problem} onProblem={onProblem} onRefused={refused} />
      {doing === 'delete' && (
        <ConfirmDrawer
          title={t('groups.deleteTitle', { name })}
          body={t('groups.deleteBody')}
          confirmLabel={t('groups.deleteConfirm')}
          cancelLabel={t('groups.deleteCancel')}
          onConfirm={remove}
          onCancel={() => start(null)}
        />
      )}
    </>
  )
}

interface RenameGroupProps extends Pick<GroupDetailProps, 'group' | 'groups'> {
  /** Called when another PC has deleted the group, since this form disappears with it. */
  onGone: (error: unknown) => void
  onClose: () => void
}

const RenameGroup = ({ group, groups, onGone, onClose }: RenameGroupProps) => {
  const { groupId, name } = group
  const form = useForm({ name }, { otherProblem: 'groups.saveFailed', boxOf: () => 'name' })
  const { value, readOnly, invalid, onChange } = form.box('name')
  const rename = async () => {
    try {
      await groups.write(() => writerClient.execute({ type: 'renameProductGroup', groupId, name: value }))
    } catch (error) {
      if (errorCodeOf(error) === 'unknownProductGroup') onGone(error)
      throw error
    }
  }
  return (
    <form
      ref={form.formRef}
      className="whole-line groups-rename"
      onKeyDown={event => {
        if (event.key !== 'Escape') return
        event.preventDefault()
        event.stopPropagation()
        onClose()
      }}
      onSubmit={event => {
        event.preventDefault()
        if (value.trim() !== '') form.send(rename, onClose)
      }}
    >
      <input
        className="field"
        name="name"
        aria-label={t('groups.nameLabel')}
        autoComplete="off"
        spellCheck={false}
        maxLength={PRODUCT_GROUP_NAME_MAX}
        // biome-ignore lint/a11y/noAutofocus: it is there because somebody asked to type it
        autoFocus
        onFocus={event => event.target.select()}
        aria-invalid={invalid}
        readOnly={readOnly}
        value={value}
        onChange={event => onChange(event.target.value)}
      />
      <button type="submit" className="button" disabled={form.busy || value.trim() === ''}>
        {t('groups.save')}
      </button>
      <button type="button" className="button" disabled={form.busy} onClick={onClose}>
        {t('groups.cancel')}
      </button>
      <ErrorLine>{form.problem}</ErrorLine>
    </form>
  )
}
