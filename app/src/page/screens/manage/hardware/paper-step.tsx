/*
 * Lets a person choose the paper width and print a test receipt, with a preview of that receipt
 * beside the controls. A picked width goes into the setup through `save`, and comes back as
 * `paper` to redraw the preview. The test print runs through the writer, and its result decides
 * whether the step counts as ready.
 */
import { buildTestPrint, PAPERS } from '@corvessa/receipt'
import { useState } from 'react'
import type { PrintResult } from '../../../../shared/hardware.ts'
import { receiptWords } from '../../../../shared/paper-words.ts'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { hardwareFailure } from '../../../kit/hardware/cash-drawer.tsx'
import { ReceiptPreview } from '../../../kit/hardware/receipt-preview.tsx'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { ErrorLine } from '../../../kit/inputs/notice.tsx'
import { ViewSwitch } from '../../../kit/lists/view-switch.tsx'
import { useRead } from '../../../kit/reads/use-read.ts'
import type { StepProps } from './hardware-setup.ts'
import { HardwareStep, hardwareProblemText, StepNotice } from './hardware-step.tsx'

export const PaperStep = ({ setup: { printer, paper }, save, saved }: StepProps) => {
  // Null until the first try. It lives only in this component, so a step that is mounted anew
  // isn't ready until another test print succeeds.
  const [outcome, setOutcome] = useState<'printing' | PrintResult | null>(null)
  const settings = useRead(() => writerClient.query({ type: 'pharmacySettings' })).value
  const printing = outcome === 'printing'
  // Hides the previous result while a new print runs, so an old success or error isn't taken for
  // the new one.
  const tried = printing ? null : outcome

  const print = async () => {
    setOutcome('printing')
    // The request below names neither printer nor paper, so `saved()` has to finish before it is
    // sent.
    await saved()
    // A rejected call becomes a result through `hardwareFailure`, so the button doesn't stay at
    // "printing" after a failure.
    setOutcome(await writerClient.hardware<'testPrint'>({ type: 'testPrint' }).catch(hardwareFailure))
  }

  // The fields are null while the settings are still being read, so the preview can be drawn
  // before they arrive.
  const pharmacy = {
    name: settings?.pharmacyName ?? null,
    address: settings?.pharmacyAddress ?? null,
    phone: settings?.pharmacyPhone ?? null,
  }
  return (
    <HardwareStep
      step={2}
      title={t('hardware.paper')}
      ready={tried?.ok === true}
      state={tried?.ok ? t('hardware.testPrinted') : t('hardware.paperState', { paper })}
    >
      <div className="hardware-paper">
        <div>
          <ViewSwitch
            label={t('hardware.paperWidth')}
            views={PAPERS}
            shown={paper}
            labelOf={one => one}
            onShow={picked => void save(now => ({ ...now, paper: picked }))}
          />
          <p className="help">{t('hardware.paperHelp')}</p>
          <button
            type="button"
            className="button"
            disabled={printer === null}
            aria-disabled={printing}
            onClick={() => {
              // `aria-disabled` only announces the state and doesn't stop clicks, so a second
              // print is held back here.
              if (!printing) void print()
            }}
          >
            <Icon name="printer" />
            {t(printing ? 'hardware.printing' : 'hardware.testPrint')}
          </button>
          <div role="status">{tried?.ok && <StepNotice done>{t('hardware.testCheck')}</StepNotice>}</div>
          <ErrorLine>{tried?.ok === false ? hardwareProblemText(tried) : null}</ErrorLine>
        </div>
        <ReceiptPreview
          bytes={buildTestPrint(pharmacy, { paper, words: receiptWords() })}
          paper={paper}
          label={t('hardware.testPreview')}
        />
      </div>
    </HardwareStep>
  )
}
