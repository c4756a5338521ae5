import { DRAWER_PINS, type DrawerPin } from '@corvessa/receipt'
import { useState } from 'react'
import { type PrintResult, printsThroughDriver } from '../../../../shared/hardware.ts'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { hardwareFailure } from '../../../kit/hardware/cash-drawer.tsx'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { ErrorLine } from '../../../kit/inputs/notice.tsx'
import { ViewSwitch } from '../../../kit/lists/view-switch.tsx'
import { useNewestRead } from '../../../kit/reads/newest-read.ts'
import type { StepProps } from './hardware-setup.ts'
import { HardwareStep, hardwareProblemText, StepNotice } from './hardware-step.tsx'

type DrawerTest =
  | { state: 'working' | 'asking' | 'opened' | 'shut'; pin: DrawerPin }
  | { state: 'problem'; outcome: Extract<PrintResult, { ok: false }> }

const NO_DRAWER = 'none'
const PIN_CHOICES = [...DRAWER_PINS.map(String), NO_DRAWER]
const pinOf = (choice: string): DrawerPin | null => DRAWER_PINS.find(pin => String(pin) === choice) ?? null

export const DrawerStep = ({ setup, save, saved }: StepProps) => {
  const { printer, drawerPin } = setup
  const [test, setTest] = useState<DrawerTest | null>(null)
  const newest = useNewestRead()
  const opened = test?.state === 'opened'

  const choose = (choice: string) => {
    newest.drop()
    setTest(null)
    void save(now => ({ ...now, drawerPin: pinOf(choice) }))
  }

  const tryPin = async (pin: DrawerPin): Promise<DrawerTest | null> => {
    if (pin !== drawerPin && !(await save(now => ({ ...now, drawerPin: pin })))) return null
    // A pin that was refused isn't tried: the sales would go on opening the other one.
    if ((await saved()).drawerPin !== pin) return null
    const outcome = await writerClient.hardware<'testDrawer'>({ type: 'testDrawer', pin }).catch(hardwareFailure)
    return outcome.ok ? { state: 'asking', pin } : { state: 'problem', outcome }
  }
  const start = (pin: DrawerPin) => {
    setTest({ state: 'working', pin })
    void newest.take(tryPin(pin), setTest)
  }

  return (
    <HardwareStep step={3} title={t('hardware.drawer')} ready={opened} state={stateText(drawerPin, opened)}>
      <p className="help">{t('hardware.drawerHelp')}</p>
      <ViewSwitch
        label={t('hardware.drawerPinLabel')}
        views={PIN_CHOICES}
        shown={drawerPin === null ? NO_DRAWER : String(drawerPin)}
        labelOf={choice => (choice === NO_DRAWER ? t('hardware.noDrawerChoice') : t('hardware.pin', { pin: choice }))}
        onShow={choose}
      />
      {drawerPin !== null && printsThroughDriver(setup) && <StepNotice>{t('hardware.drawerViaDriver')}</StepNotice>}
      {drawerPin !== null && !printsThroughDriver(setup) && (
        <>
          <button
            type="button"
            className="button"
            disabled={printer === null}
            aria-disabled={test?.state === 'working'}
            onClick={() => {
              if (test?.state !== 'working') start(drawerPin)
            }}
          >
            <Icon name="drawer" />
            {t('hardware.openDrawer')}
          </button>
          <DrawerAnswer key={test?.state} test={test} onAnswer={setTest} onTry={start} />
        </>
      )}
    </HardwareStep>
  )
}

const stateText = (pin: DrawerPin | null, opened: boolean): string => {
  if (pin === null) return t('hardware.noDrawer')
  return t(opened ? 'hardware.drawerWorks' : 'hardware.drawerPin', { pin })
}

interface DrawerAnswerProps {
  test: DrawerTest | null
  onAnswer: (test: DrawerTest) => void
  onTry: (pin: DrawerPin) => void
}

/** Asks whether the drawer opened, since the program can't know. */
const DrawerAnswer = ({ test, onAnswer, onTry }: DrawerAnswerProps) => {
  switch (test?.state) {
    case 'problem':
      return <ErrorLine>{hardwareProblemText(test.outcome)}</ErrorLine>
    case 'asking':
      return (
        <div className="hardware-question" role="status">
          <b>{t('hardware.didItOpen')}</b>
          <button
            type="button"
            className="button button-go"
            // biome-ignore lint/a11y/noAutofocus: the question is what the press before led to
            autoFocus
            onClick={() => onAnswer({ state: 'opened', pin: test.pin })}
          >
            {t('hardware.yesOpened')}
          </button>
          <button type="button" className="button" onClick={() => onAnswer({ state: 'shut', pin: test.pin })}>
            {t('hardware.noShut')}
          </button>
        </div>
      )
    case 'opened':
      return (
        <div role="status">
          <StepNotice done>{t('hardware.drawerDone', { pin: test.pin })}</StepNotice>
        </div>
      )
    case 'shut':
      return test.pin === 2 ? (
        <div className="hardware-question" role="status">
          <StepNotice>{t('hardware.tryPin5')}</StepNotice>
          {/* biome-ignore lint/a11y/noAutofocus: the answer led to it */}
          <button type="button" className="button" autoFocus onClick={() => onTry(5)}>
            {t('hardware.tryPin5Button')}
          </button>
        </div>
      ) : (
        <div role="status">
          <StepNotice>{t('hardware.drawerCable')}</StepNotice>
        </div>
      )
    default:
      return null
  }
}
