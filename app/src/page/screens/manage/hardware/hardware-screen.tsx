import type { HardwareSetup } from '../../../../shared/hardware.ts'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { HelpLine } from '../../../kit/inputs/help-line.tsx'
import { ErrorLine } from '../../../kit/inputs/notice.tsx'
import { ReadPlace } from '../../../kit/reads/read-place.tsx'
import { useRead } from '../../../kit/reads/use-read.ts'
import type { ScreenProps } from '../../screen-props.ts'
import { DrawerStep } from './drawer-step.tsx'
import { useHardwareSetup } from './hardware-setup.ts'
import { PaperStep } from './paper-step.tsx'
import { PrinterStep } from './printer-step.tsx'
import { ScannerStep } from './scanner-step.tsx'
import './hardware.css'

/** The printer, the cash drawer and the scanner of this counter. */
export const HardwareScreen = ({ onChanged }: ScreenProps) => {
  const read = useRead(() => writerClient.hardware<'hardwareSetup'>({ type: 'hardwareSetup' }))
  return (
    <section className="side-ground one-side settings hardware">
      <header>
        <h1>{t('hardware.title')}</h1>
        <p className="intro">{t('hardware.intro')}</p>
      </header>
      {read.state === 'reading' && <p className="list-reading">{t('hardware.reading')}</p>}
      <ReadPlace read={read}>{setup => <HardwareSteps read={setup} onSaved={onChanged} />}</ReadPlace>
      <HelpLine />
    </section>
  )
}

const HardwareSteps = ({ read, onSaved }: { read: HardwareSetup; onSaved: () => void }) => {
  const { problem, ...step } = useHardwareSetup(read, onSaved)
  /** With another printer the results of earlier tests are gone. */
  const printer = JSON.stringify(step.setup.printer)
  return (
    <>
      {problem && (
        <div className="hardware-problem">
          <ErrorLine>{problem}</ErrorLine>
        </div>
      )}
      <PrinterStep {...step} />
      <PaperStep key={`paper ${printer}`} {...step} />
      <DrawerStep key={`drawer ${printer}`} {...step} />
      <ScannerStep />
    </>
  )
}
