import type { ReactNode } from 'react'
import { ListFrame, pickButton, type RowsProps } from './list-frame.tsx'

interface ListProps<Row> extends RowsProps<Row> {
  /** Says the columns of its rows, in --columns. */
  className: string
  /** The cells of a row. */
  children: (row: Row) => ReactNode
}

/** Rows to pick from. What people compare line by line, under the names of its columns, is a `Table`. */
export const List = <Row,>({ children, ...props }: ListProps<Row>) => (
  <ListFrame {...props}>
    {props.list.rows.map(row =>
      props.onPick ? (
        <button key={props.list.idOf(row)} className="row" {...pickButton(props, row)}>
          {children(row)}
        </button>
      ) : (
        <div key={props.list.idOf(row)} className="row">
          {children(row)}
        </div>
      ),
    )}
  </ListFrame>
)
