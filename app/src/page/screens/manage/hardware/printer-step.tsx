/*
 * Lets a person choose the printer, either from the list of Windows printers or by typing a
 * network host and port. Both ways end in `pick`, which puts the printer into the hardware setup
 * through `save`. The saved printer then comes back as a prop and marks the row, fills the network
 * form and gives the step its state text. A Windows printer also gets a checkbox for printing
 * through its driver.
 */
import { useState } from 'react'
import {
  type HardwareSetup,
  type ListedPrinter,
  PRINTER_FILTERS,
  PRINTER_SORTS,
  type Printer,
} from '../../../../shared/hardware.ts'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { CheckField, Field } from '../../../kit/inputs/field.tsx'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { ErrorLine } from '../../../kit/inputs/notice.tsx'
import { useForm } from '../../../kit/inputs/use-form.ts'
import { FilterChips, FilterSort } from '../../../kit/lists/filters.tsx'
import { useGrowingList } from '../../../kit/lists/growing-list.ts'
import { List } from '../../../kit/lists/list.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import { ViewSwitch } from '../../../kit/lists/view-switch.tsx'
import type { StepProps } from './hardware-setup.ts'
import { HardwareStep } from './hardware-step.tsx'

/**
 * Narrows the union to the kind that has a host and a port, so the form can't be handed a Windows
 * printer.
 */
type NetworkPrinter = Extract<Printer, { kind: 'network' }>

const PRINTERS_PAGE = 20
/**
 * Filled in when no network printer is saved, so that often only the host has to be typed.
 */
const USUAL_PORT = 9100
const PORT_MAX = 65_535

/**
 * The words for the step's state: a fixed text without a printer, the plain name for a Windows
 * one, and host and port joined by a colon for a network one.
 */
const printerText = (printer: Printer | null): string => {
  if (!printer) return t('hardware.printerNone')
  if (printer.kind === 'windows') return printer.name
  return t('hardware.printerAt', { address: `${printer.host}:${printer.port}` })
}

export const PrinterStep = ({ setup: { printer }, save }: StepProps) => {
  // Read from the saved printer on the first render only. Switching the view afterwards changes
  // what is shown, not what is saved, until a printer is picked or the form is submitted.
  const [kind, showKind] = useState(printer?.kind ?? 'windows')
  // Replaces the whole printer and keeps the rest of the setup. A row in the list passes `driver:
  // false`, so picking a printer there, even the saved one again, turns the driver choice off.
  const pick = (picked: Printer) => save(now => ({ ...now, printer: picked }))
  return (
    <HardwareStep step={1} title={t('hardware.printer')} ready={printer !== null} state={printerText(printer)}>
      <ViewSwitch
        label={t('hardware.printerKind')}
        views={['windows', 'network'] as const}
        shown={kind}
        labelOf={one => t(one === 'windows' ? 'hardware.onThisPc' : 'hardware.onNetwork')}
        onShow={showKind}
      />
      {kind === 'network' ? (
        <NetworkPrinterForm saved={printer?.kind === 'network' ? printer : null} onUse={pick} />
      ) : (
        <>
          <PrinterList
            saved={printer?.kind === 'windows' ? printer.name : null}
            onPick={name => void pick({ kind: 'windows', name, driver: false })}
          />
          {printer?.kind === 'windows' && (
            <CheckField
              label={t('hardware.driver')}
              help={t('hardware.driverHelp')}
              value={printer.driver}
              onChange={driver => void save(now => throughDriver(now, driver))}
            />
          )}
        </>
      )}
    </HardwareStep>
  )
}

/**
 * Looks at the setup as it is when the save is applied, not as it was when the box was ticked. If
 * the printer is no longer a Windows one, the setup comes back unchanged, since a network printer
 * has no `driver`.
 */
const throughDriver = (now: HardwareSetup, driver: boolean): HardwareSetup =>
  now.printer?.kind === 'windows' ? { ...now, printer: { ...now.printer, driver } } : now

interface PrinterListProps {
  /**
   * The name of the saved Windows printer, which marks its row as pressed. Null when no printer is
   * saved or the saved one is on the network.
   */
  saved: string | null
  onPick: (name: string) => void
}

/** Each row has a button, and can't be picked: otherwise an arrow key that passes a printer would set it up. */
const PrinterList = ({ saved, onPick }: PrinterListProps) => {
  // Search, filter and sort are held here and reach the writer as `filter.asked`, so the narrowing
  // is part of the request and isn't done on the rows already loaded.
  const filter = useListFilter('hardware.printers', {
    narrows: { filter: PRINTER_FILTERS },
    keeps: { sort: PRINTER_SORTS },
    starts: { filter: 'all' },
  })
  // Reads the printers in pages of 20. The name serves as each row's key, and it is also what gets
  // saved, so a printer is known by its name alone.
  const list = useGrowingList(
    filter.asked,
    asked => writerClient.hardware<'printers'>({ type: 'printers', ...asked }),
    ({ name }) => name,
    PRINTERS_PAGE,
  )
  return (
    <>
      <ListToolbar
        label={t('hardware.printerList')}
        filter={filter}
        searchLabel={t('hardware.printerSearch')}
        searchPlaceholder={t('hardware.printerSearchPlaceholder')}
        order={<FilterSort filter={filter} of="sort" words="hardware.printerSort" />}
      >
        <FilterChips filter={filter} of="filter" label="hardware.printerFilter" />
      </ListToolbar>
      <List
        label={t('hardware.printerList')}
        className="hardware-printers"
        list={list}
        filter={filter}
        empty={{ icon: 'printer', text: t('hardware.noPrinters') }}
      >
        {printer => (
          <button
            type="button"
            className="hardware-printer"
            aria-pressed={printer.name === saved}
            onClick={() => onPick(printer.name)}
          >
            <Icon name="printer" />
            <span className="two-lines">
              <b>{printer.name}</b>
              <span className="help">{whereText(printer)}</span>
            </span>
            {printer.receipt && <span className="tag">{t('hardware.looksLikeReceipt')}</span>}
          </button>
        )}
      </List>
    </>
  )
}

/**
 * Drops empty parts before joining, so no separator stands alone. A default printer with a port
 * gives both parts, one without a port gives only the default text, and a printer with neither
 * gives an empty string.
 */
const whereText = ({ port, isDefault }: ListedPrinter): string =>
  [port, isDefault ? t('hardware.defaultPrinter') : ''].filter(text => text !== '').join(t('list.separator'))

interface NetworkPrinterFormProps {
  saved: NetworkPrinter | null
  /** Saves the printer, and answers whether that worked. */
  onUse: (printer: NetworkPrinter) => Promise<boolean>
}

const NetworkPrinterForm = ({ saved, onUse }: NetworkPrinterFormProps) => {
  // The port is kept as text, because a half-typed or empty box must be possible. It becomes a
  // number only below.
  const form = useForm({ host: saved?.host ?? '', port: String(saved?.port ?? USUAL_PORT) })
  const host = form.typed.host.trim()
  const typedPort = form.typed.port.trim()
  const port = Number(typedPort)
  // Accepts whole numbers from 1 to 65535. "9100" passes, "91000" is too high and "91.5" isn't
  // whole. An empty box is refused by name, since `Number('')` is 0 and not NaN.
  const portIsValid = typedPort !== '' && Number.isInteger(port) && port >= 1 && port <= PORT_MAX
  const isWhole = host !== '' && portIsValid

  const use = async () => {
    // The typed text is forgotten only once the save has answered true. After a failed save it
    // stays, so nothing has to be typed again.
    if (isWhole && (await onUse({ kind: 'network', host, port }))) form.forget()
  }
  return (
    <form
      className="hardware-network"
      ref={form.formRef}
      onSubmit={event => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault()
        void use()
      }}
    >
      <Field
        label={t('hardware.address')}
        placeholder={t('hardware.addressPlaceholder')}
        inputMode="decimal"
        {...form.box('host')}
      />
      <Field
        label={t('hardware.port')}
        inputMode="numeric"
        problem={!portIsValid && t('number.range', { min: 1, max: PORT_MAX })}
        {...form.box('port')}
      />
      <button type="submit" className="button" disabled={!isWhole}>
        {t('hardware.useNetwork')}
      </button>
      <p className="help">{t('hardware.networkHelp')}</p>
      {form.problem && <ErrorLine>{form.problem}</ErrorLine>}
    </form>
  )
}
