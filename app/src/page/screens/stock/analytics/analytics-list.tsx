import type { StockListQuestion } from '@corvessa/domain-core/rules'
import type { ReactNode } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { formatCount } from '../../../kit/formats/days.ts'
import type { IconName } from '../../../kit/inputs/icon.tsx'
import { ExportButton, ExportNotice, useExport } from '../../../kit/lists/export.tsx'
import type { ListFilter } from '../../../kit/lists/list-filter.ts'
import type { PagedList } from '../../../kit/lists/paged-list.ts'
import { type Column, Table } from '../../../kit/lists/table.tsx'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import type { Session } from '../../session.ts'
import './analytics-list.css'

/** The props of every view of this screen. */
export interface AnalyticsViewProps {
  session: Session
  /** Today, up to which all figures look. */
  day: string
  /** Leads to the other views. */
  views: ReactNode
  /** A note on how far the figures include the sales of the other PCs. */
  freshness: ReactNode
}

interface AnalyticsListProps<Row> extends AnalyticsViewProps {
  title: string
  intro: string
  /** The question that the list answers, to save all of it as a file. Left out where there is no such file. */
  question?: StockListQuestion
  /** Shown under the freshness note. */
  above?: ReactNode
  filter: ListFilter
  /** Whether the filter may be the reason for an empty list; if not, `empty` says why. Left out where any set filter may be. */
  hidesRows?: boolean
  search?: { label: string; placeholder: string }
  order?: ReactNode
  /** The chips that narrow the list. */
  children?: ReactNode
  list: PagedList<Row>
  caption: (total: { count: string }) => string
  columns: readonly (Column<Row> | false)[]
  notice?: ReactNode
  empty: { icon: IconName; text: string }
}

/** The frame that all views share. */
export const AnalyticsList = <Row,>(props: AnalyticsListProps<Row>) => {
  const { title, intro, question, session, views, freshness, above, filter, order, children, list } = props
  const { hidesRows = filter.filtered } = props
  const search = props.search ?? { label: t('analytics.search'), placeholder: t('analytics.searchPlaceholder') }
  const file = useExport()
  return (
    <section className="side-ground one-side table-place">
      {views}
      <header className="place-head">
        <div>
          <h1>{title}</h1>
          <p className="intro">{intro}</p>
        </div>
        {question && session.permissions.includes('exportData') && (
          <ExportButton file={file} write={() => writerClient.analyticsExport({ query: question })}>
            {t('analytics.save')}
          </ExportButton>
        )}
      </header>
      <ExportNotice file={file} />
      {freshness}
      {above}
      <ListToolbar
        label={title}
        filter={filter}
        searchLabel={search.label}
        searchPlaceholder={search.placeholder}
        autoFocus
        order={order}
      >
        {children}
      </ListToolbar>
      <Table
        className="analytics-list"
        label={title}
        caption={props.caption({ count: formatCount(list.total) })}
        list={list}
        filter={{ ...filter, filtered: hidesRows }}
        empty={props.empty}
        notice={props.notice}
        columns={props.columns}
      />
    </section>
  )
}
