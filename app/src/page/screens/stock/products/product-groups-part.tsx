/*
 * Shows the product groups with a tick for those that hold the product, and saves a tick when it
 * changes. Two queries are merged into one list, from which the settings hook gets its starting
 * values. After a save the hook can read the list again through `refresh`, so the ticks come back
 * from the records.
 */
import { t } from '../../../../shared/texts/index.ts'
import { type RowOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { CheckField } from '../../../kit/inputs/field.tsx'
import { ErrorLine, LockedLine } from '../../../kit/inputs/notice.tsx'
import { useSettings } from '../../../kit/inputs/setting-line.tsx'
import { ReadPlace } from '../../../kit/reads/read-place.tsx'
import { useRead } from '../../../kit/reads/use-read.ts'
import { groupCountText } from '../../../words/product-groups.ts'

interface ProductGroupsPartProps {
  productId: string
  canEdit: boolean
}

type Group = RowOf<'productGroups'> & { holdsIt: boolean }

const readGroups = async (productId: string): Promise<Group[]> => {
  // Asked together, as neither needs the other's answer. If one fails, the whole read fails, so
  // groups never appear with ticks that are merely unknown.
  const [groups, holding] = await Promise.all([
    writerClient.query({ type: 'productGroups' }),
    writerClient.query({ type: 'productGroupsOf', productId }),
  ])
  return groups.map(group => ({ ...group, holdsIt: holding.includes(group.groupId) }))
}

/** The groups of the product. Each tick is saved at once. */
export const ProductGroupsPart = ({ productId, canEdit }: ProductGroupsPartProps) => {
  const read = useRead(() => readGroups(productId))
  // Turns the rows into a map, such as `{ a: true, b: false }`. Before the first answer it is
  // empty, which is why a box falls back on its row's `holdsIt`.
  const held = Object.fromEntries(read.latest?.map(({ groupId, holdsIt }) => [groupId, holdsIt]) ?? [])
  const { values, line } = useSettings<Record<string, boolean>>(held, {
    save: async changes => {
      // One command for each changed group, in turn. A failure ends the loop: the groups before it
      // stay saved, and those after it are not sent.
      for (const [groupId, member = false] of Object.entries(changes)) {
        await writerClient.execute({ type: 'setProductGroupMember', groupId, productId, member })
      }
    },
    refresh: read.refresh,
    otherProblem: 'groups.saveFailed',
  })
  // The boxes share this one line, so they also share its problem text below the list.
  const { saving, box } = line('groups')

  return (
    <section className="part">
      <h2>{t('products.groups')}</h2>
      <ReadPlace read={read}>
        {groups =>
          groups.length === 0 ? (
            <p className="help">{t('products.groups.none')}</p>
          ) : (
            // biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend that nobody is to see
            <div className="wide" role="group" aria-label={t('products.groups.label')}>
              {groups.map(({ groupId, name, products, holdsIt }) => (
                <CheckField
                  key={groupId}
                  label={name}
                  figures={groupCountText(products)}
                  disabled={!canEdit}
                  {...box(groupId)}
                  value={values[groupId] ?? holdsIt}
                />
              ))}
            </div>
          )
        }
      </ReadPlace>
      {saving?.problem && <ErrorLine>{saving.problem}</ErrorLine>}
      {canEdit ? (
        <p className="help">{t('products.groups.note')}</p>
      ) : (
        <LockedLine>{t('groups.noPermission')}</LockedLine>
      )}
    </section>
  )
}
