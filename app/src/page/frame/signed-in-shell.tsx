import { useEffect, useState } from 'react'
import { t } from '../../shared/texts/index.ts'
import { BackupDrawer } from '../dialogs/backup/backup-drawer.tsx'
import { useBackupStatus } from '../dialogs/backup/backup-status.ts'
import { backupSinceDay } from '../dialogs/backup/backup-words.ts'
import { DutyDialogWithClock } from '../dialogs/duty/duty-drawer.tsx'
import { CloseTillFlow } from '../dialogs/till-closing/close-till-flow.tsx'
import { TillCloseResult } from '../dialogs/till-closing/till-close-result.tsx'
import type { TillClose } from '../dialogs/till-closing/till-count-drawer.tsx'
import { modalDialogOpen } from '../kit/inputs/dialogs.tsx'
import { useWindowKeys } from '../kit/keys/use-window-keys.ts'
import { leaveSince } from '../kit/lists/list-filter.ts'
import { type Left, ScreenMemory } from '../kit/reads/screen-memory.ts'
import {
  badgeCount,
  badgeTexts,
  FOLDED_SCREENS,
  mayOpenScreen,
  permittedScreen,
  type ScreenId,
  screenForTab,
  type TabId,
  type TabItem,
  tabBadgeCount,
  tabFromCtrlDigit,
  tabOfScreen,
  visibleTabs,
} from '../screens/navigation.ts'
import { isRecording, useKeptSale, useSaleInProgress } from '../screens/sale/sale/sale-state.ts'
import type { ScreenProps } from '../screens/screen-props.ts'
import { mayDecide, type Session } from '../screens/session.ts'
import { ACTIVITY_LIST } from '../screens/views.ts'
import { useBadgeCounts } from './badges.ts'
import { useCounter } from './counter.ts'
import { LeaveQuestion } from './leave-question.tsx'
import { useOwnRetirement } from './retired/own-retirement.ts'
import { SalePlace } from './sale-place.tsx'
import { SCREEN_COMPONENTS } from './screen-components.ts'
import { ScreenFault } from './screen-fault.tsx'
import { CounterStrips } from './strips/counter-strips.tsx'
import { SubTabs, screenPanel } from './tabs/sub-tabs.tsx'
import { TabBar } from './tabs/tab-bar.tsx'
import { SessionArea } from './top-bar/session-area.tsx'
import { TopBar } from './top-bar/top-bar.tsx'
import './signed-in-shell.css'

interface SignedInShellProps {
  session: Session
  /** Called when the name or the permissions of the signed-in person may have changed. */
  onSessionChanged: () => void
  /** Signs out, for the next person. */
  onSwitch: () => void
}

/** Everything on the page while somebody is signed in. It is made anew for each sign-in. */
export const SignedInShell = ({ session, onSessionChanged, onSwitch }: SignedInShellProps) => {
  const [current, setCurrent] = useState<ScreenId>('sale')
  const [remembered, setRemembered] = useState<Partial<Record<TabId, ScreenId>>>({})
  const badges = useBadgeCounts(session)
  const { counts } = badges
  const counter = useCounter()
  const sale = useKeptSale()
  const saleInProgress = useSaleInProgress(sale)
  const retirement = useOwnRetirement()
  useEffect(() => {
    if (retirement) sale.endAfterThis()
  }, [retirement, sale])
  const [leaving, askToLeave] = useState<'switch' | 'count' | null>(null)
  const [closing, setClosing] = useState(false)
  const [dutyOpen, openDuty] = useState(false)
  const [closed, setClosed] = useState<TillClose | null>(null)
  const backup = useBackupStatus()
  const [backupOpen, openBackup] = useState(false)
  const [timesLeft, openAfresh] = useState(0)
  const [memory] = useState(() => new Map<string, unknown>())

  const refresh = () => {
    badges.refresh()
    void counter.duty.refresh()
  }

  const changed: ScreenProps['onChanged'] = also => {
    refresh()
    if (also === 'session') onSessionChanged()
    if (also === 'counter') {
      void counter.till.refresh()
      void counter.settings.refresh()
    }
  }

  const shown = permittedScreen(current, session)
  const tabs = visibleTabs(session)
  const shownTab = shown && tabs.find(({ id }) => id === tabOfScreen(shown))

  const goTo = (screen: ScreenId, ...left: Left[]) => {
    for (const { name, value } of left) memory.set(name, value)
    // The screen may be shown already, and looks into the memory only when it opens.
    if (left.length > 0) openAfresh(times => times + 1)
    setCurrent(screen)
    setRemembered(before => ({ ...before, [tabOfScreen(screen)]: screen }))
    refresh()
    // Another PC may have changed this person's permissions.
    onSessionChanged()
  }

  const pickTab = (tab: TabId) => {
    const screen = screenForTab(tab, remembered[tab], session)
    if (screen) goTo(screen)
  }

  /** Asks before something that would clear the basket. */
  const askFirst = (reason: 'switch' | 'count', go: () => void) => {
    // The sale is being recorded: the customer still gets their change, and nothing can clear the basket any more.
    if (isRecording(sale.now())) return
    if (sale.now().basket.length > 0) askToLeave(reason)
    else go()
  }
  const countTill = () => {
    askToLeave(null)
    setClosing(true)
  }

  const seeSinceBackup = () => {
    openBackup(false)
    goTo('activity', leaveSince(ACTIVITY_LIST, backupSinceDay(backup.status)))
  }

  useWindowKeys(
    event => {
      const tab = tabFromCtrlDigit(event)
      if (!tab) return
      event.preventDefault()
      if (!modalDialogOpen()) pickTab(tab)
    },
    { first: true, underDialogs: true },
  )

  const screenItem = (id: ScreenId): TabItem<ScreenId> => ({
    id,
    label: t(`nav.screen.${id}`),
    badge: badgeCount(id, counts),
    badgeText: badgeTexts(id, counts),
  })

  const tabItems = tabs.map(({ id, screens }): TabItem<TabId> => {
    const texts = screens.map(screen => badgeTexts(screen, counts)).filter(text => text !== null)
    return {
      id,
      label: t(`nav.tab.${id}`),
      badge: tabBadgeCount(id, session, counts),
      badgeText: texts.length > 0 ? texts.join(t('list.separator')) : null,
    }
  })

  const subTabs =
    shownTab && shownTab.id !== 'sale' ? shownTab.screens.filter(screen => !FOLDED_SCREENS.includes(screen)) : []
  const withSubTabs = subTabs.length > 1
  const marked = shown && FOLDED_SCREENS.includes(shown) ? 'products' : shown

  const screenProps: ScreenProps = { session, counts, onGoTo: goTo, onChanged: changed }

  return (
    <div className="shell">
      <TopBar>
        {shownTab && <TabBar tabs={tabItems} current={shownTab.id} onPick={pickTab} />}
        <SessionArea
          session={session}
          backup={backup.status}
          counter={counter}
          onBackup={() => openBackup(true)}
          onTill={() => (counter.till.value ? askFirst('count', countTill) : goTo('sale'))}
          onDuty={() => {
            openDuty(true)
            // It may have changed on another PC.
            void counter.duty.refresh()
          }}
          onSwitch={() => askFirst('switch', onSwitch)}
        />
      </TopBar>
      <CounterStrips
        session={session}
        backup={backup}
        saleInProgress={saleInProgress}
        till={counter.till.state === 'reading' ? 'loading' : counter.till.value ? 'open' : 'closed'}
        retirement={(shown !== 'sale' || counter.till.value?.handoverDue) && retirement ? retirement : null}
        onGoTo={goTo}
      />
      <main>
        {shownTab && marked && withSubTabs && (
          <SubTabs
            label={t(`nav.tab.${shownTab.id}`)}
            screens={subTabs.map(screenItem)}
            current={marked}
            onPick={goTo}
          />
        )}
        <div className="screen" {...(marked && withSubTabs && screenPanel(marked))}>
          <ScreenMemory value={memory}>
            <ScreenFault key={shown}>
              {shown === 'sale' ? (
                <SalePlace
                  {...screenProps}
                  counter={counter}
                  sale={sale}
                  retirement={retirement}
                  onSwitch={() => askFirst('switch', onSwitch)}
                  backup={backup.status}
                  onCount={() => askFirst('count', countTill)}
                />
              ) : (
                shown && <ShownScreen key={timesLeft} screen={shown} {...screenProps} />
              )}
            </ScreenFault>
          </ScreenMemory>
        </div>
      </main>
      {leaving && (
        <LeaveQuestion
          reason={leaving}
          basket={sale.now().basket}
          onLeave={leaving === 'count' ? countTill : onSwitch}
          onKeep={() => askToLeave(null)}
        />
      )}
      {closing && counter.till.value && (
        <CloseTillFlow
          till={counter.till.value}
          onBack={() => setClosing(false)}
          onClosed={close => {
            setClosing(false)
            setClosed(close)
            void counter.till.refresh()
          }}
        />
      )}
      {dutyOpen && counter.duty.value && (
        <DutyDialogWithClock
          duty={counter.duty.value.pharmacist}
          tillOpen={counter.till.value !== null}
          signedInId={session.staffMemberId}
          onChanged={() => void counter.duty.refresh()}
          onClose={() => openDuty(false)}
        />
      )}
      {backupOpen && (
        <BackupDrawer
          status={backup.status}
          mayAct={mayDecide(session)}
          onSeeSince={mayOpenScreen('activity', session) ? seeSinceBackup : undefined}
          onChanged={backup.again}
          onClose={() => openBackup(false)}
        />
      )}
      {closed && <TillCloseResult close={closed} onDone={onSwitch} />}
    </div>
  )
}

const ShownScreen = ({ screen, ...props }: ScreenProps & { screen: Exclude<ScreenId, 'sale'> }) => {
  const Screen = SCREEN_COMPONENTS[screen]
  return <Screen {...props} />
}
