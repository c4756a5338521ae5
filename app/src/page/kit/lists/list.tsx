import type { ReactNode } from 'react'
import { ListFrame, pickButton, type RowsProps } from './list-frame.tsx'

interface ListProps<Row> extends RowsProps<Row> {
  /** The class that sets the rows' columns, in `--columns`. */
  className: string
  /** Draws the cells of a row. */
  children: (row: Row) => ReactNode
}

/** Rows to pick from. Rows that people compare, under column titles, are a `Table`. */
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
