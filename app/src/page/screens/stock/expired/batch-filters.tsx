/** Filters for lists of batches, by product group and medicine class. */
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { MEDICINE_CLASSES } from '../../../kit/formats/country.ts'
import { labelOf } from '../../../kit/formats/labels.ts'
import { FilterSelect } from '../../../kit/lists/filters.tsx'
import type { Named } from '../../../kit/lists/list-filter.ts'
import { useRead } from '../../../kit/reads/use-read.ts'

const classes: Named[] = MEDICINE_CLASSES.map(value => ({ value, label: labelOf('medicineClass', value) }))

/** The values of these filters, as `useListFilter` takes them under `narrows`. */
export const useBatchNarrows = () => {
  const groups = useRead(() => writerClient.query({ type: 'productGroups' })).value
  return {
    groupId: { anyOf: groups?.map(({ groupId, name }): Named => ({ value: groupId, label: name })) ?? null },
    medicineClass: { anyOf: classes },
  }
}

interface BatchFiltersProps {
  filter: Parameters<
    typeof FilterSelect<{ groupId: string; medicineClass: string }, 'groupId', 'expiring.group'>
  >[0]['filter']
}

export const BatchFilters = ({ filter }: BatchFiltersProps) => (
  <>
    <FilterSelect filter={filter} of="groupId" label="expiring.group" any="expiring.anyGroup" />
    <FilterSelect filter={filter} of="medicineClass" label="products.medicineClass" any="expiring.anyClass" />
  </>
)
