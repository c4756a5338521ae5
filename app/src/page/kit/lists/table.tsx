import type { ReactNode } from 'react'
import { ListFrame, pickButton, type RowsProps } from './list-frame.tsx'

export interface Column<Row> {
  title: string
  /** Only who hears the screen is told the title. */
  unseen?: boolean
  cell: (row: Row) => ReactNode
  /** What the line is about. It is the first column, where none says so. */
  names?: boolean
  /** Figures: they stand under each other at the right edge. With `units` each has its word beside it, by `Quantity`. */
  end?: boolean | 'units'
  /** What the line comes to: strong, as its name is. */
  comesTo?: boolean
  /** Sentences and long names take another line; all else stays on one. */
  wraps?: boolean
  /** A number of a batch or a paper: only a very long one takes another line. */
  number?: boolean
}

interface TableProps<Row> extends RowsProps<Row> {
  /** What those who hear the screen are told of the table, in place of its name. */
  caption?: string
  /** A column that not everybody may see is false for the others. */
  columns: readonly (Column<Row> | false)[]
  /** The class of a row that differs from the others. */
  rowLook?: (row: Row) => string | undefined
  /** What there is to know of its figures, above them. */
  notice?: ReactNode
}

/**
 * Rows to compare, under the names of their columns. With `onPick` a press anywhere on a row picks it. A screen that is all
 * table is a `table-place`: it scrolls as one.
 */
export const Table = <Row,>({ caption, columns, rowLook, notice, ...props }: TableProps<Row>) => {
  const { label, list, onPick } = props
  const shown = columns.filter(column => column !== false)
  const naming = shown.find(column => column.names) ?? shown[0]

  return (
    <ListFrame {...props} above={notice}>
      <table className="table" aria-label={caption ?? label}>
        <thead>
          <tr>
            {shown.map(column => (
              <th
                key={column.title}
                scope="col"
                className={`${lookOf(column)}${column.end === 'units' ? ' above-units' : ''}`}
              >
                {column.unseen ? <span>{column.title}</span> : column.title}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {list.rows.map(row => (
            <tr key={list.idOf(row)} className={rowLook?.(row)}>
              {shown.map(column => {
                const { title, cell } = column
                if (column !== naming) {
                  return (
                    <td key={title} className={lookOf(column)}>
                      {column.number ? <span className="number">{cell(row)}</span> : cell(row)}
                    </td>
                  )
                }
                return (
                  <th key={title} scope="row" className={lookOf(column)}>
                    {onPick ? <button {...pickButton(props, row)}>{cell(row)}</button> : cell(row)}
                  </th>
                )
              })}
            </tr>
          ))}
        </tbody>
      </table>
    </ListFrame>
  )
}

const lookOf = ({ unseen, end, comesTo, wraps }: Column<never>): string =>
  [unseen && 'unseen', end && 'end', comesTo && 'comes-to', wraps && 'wraps'].filter(Boolean).join(' ')

/** A figure and what it counts. The words are equally wide, so that the figures stand under each other. */
export const Quantity = ({ children, unit }: { children: ReactNode; unit: string }) => (
  <span className="quantity">
    {children}
    <span>{unit}</span>
  </span>
)
