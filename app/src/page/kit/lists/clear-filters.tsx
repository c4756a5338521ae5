import type { ReactNode } from 'react'
import { focusSearchOf } from '../inputs/focus.ts'
import type { ListFilter } from './list-filter.ts'

interface ClearFiltersProps {
  filter: ListFilter
  className: string
  children: ReactNode
}

export const ClearFilters = ({ filter, className, children }: ClearFiltersProps) => (
  <button
    type="button"
    className={className}
    onClick={({ currentTarget }) => {
      filter.clear()
      focusSearchOf(currentTarget)
    }}
  >
    {children}
  </button>
)
