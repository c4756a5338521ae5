import type { ReactNode } from 'react'
import { focusSearch } from '../inputs/focus.ts'
import type { ListFilter } from './list-filter.ts'

interface ClearFiltersProps {
  filter: ListFilter
  className: string
  children: ReactNode
}

/** The button goes with the filters that it clears: whoever types on means the search. */
export const ClearFilters = ({ filter, className, children }: ClearFiltersProps) => (
  <button
    type="button"
    className={className}
    onClick={({ currentTarget }) => {
      const around = currentTarget.closest('search, .list')?.parentElement
      filter.clear()
      if (around) focusSearch(around)
    }}
  >
    {children}
  </button>
)
