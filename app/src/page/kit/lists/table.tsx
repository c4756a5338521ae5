import type { ReactNode } from 'react'
import { ListFrame, pickButton, type RowsProps } from './list-frame.tsx'

export interface Column<Row> {
  title: string
  /** Only a screen reader says the title. */
  unseen?: boolean
  cell: (row: Row) => ReactNode
  /** The column that names the row, for screen readers. Without one it is the first. */
  names?: boolean
  /** Figures, at the right edge of the column. With `units` each cell is a `Quantity`. */
  end?: boolean | 'units'
  /** The row's total, in bold. */
  comesTo?: boolean
  /** Long texts take further lines; all other cells stay on one. */
  wraps?: boolean
  /** The number of a batch or a paper: only a very long one takes another line. */
  number?: boolean
}

interface TableProps<Row> extends RowsProps<Row> {
  /** What a screen reader says of the table, in place of its name. */
  caption?: string
  /** `false` stands for a column that this person may not see. */
  columns: readonly (Column<Row> | false)[]
  /** The class of a row that differs from the others. */
  rowLook?: (row: Row) => string | undefined
  /** A note on the figures, above them. */
  notice?: ReactNode
}

/**
 * Rows to compare, under column titles. With `onPick` a press anywhere on a row picks it. A screen that is nothing but a
 * table has the class `table-place`: it scrolls as one.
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

/** A figure with its unit. All units of a column are equally wide, so that the figures stand under each other. */
export const Quantity = ({ children, unit }: { children: ReactNode; unit: string }) => (
  <span className="quantity">
    {children}
    <span>{unit}</span>
  </span>
)
