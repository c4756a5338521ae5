/*
 * Lists the PCs in use and the retired ones, and opens the drawers that rename or retire a PC. The
 * list is read again whenever its key changes, which happens after a finished drawer and when the
 * recovery of records changes state. Both drawers end in `finish`, which closes them, shows what
 * was done and tells the owner of the screen. The retired PCs and the recovery section appear only
 * once the list says the pharmacy is registered.
 */
import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import type { Pc, PcList } from '../../../../shared/writer-requests.ts'
import { DoneNotice } from '../../../kit/inputs/notice.tsx'
import { hasSeveralPcs, usePcsList } from '../../../kit/reads/pcs-list.ts'
import { PcLabel, PcSeenTag } from '../../../words/pc-tags.tsx'
import { pcDisplayName, pcFallbackName } from '../../../words/pcs.ts'
import type { ScreenProps } from '../../screen-props.ts'
import { LanFirewallNotice } from './lan-firewall-notice.tsx'
import { RecoverySection, useRecovery } from './recovery-section.tsx'
import { RenamePcForm } from './rename-pc-form.tsx'
import { RetirePcDrawer } from './retire-pc-drawer.tsx'
import { RetiredPcRow } from './retired-pc-row.tsx'
import './pcs.css'

/** The pharmacy's PCs, with their names, and those that were retired. */
export const PcsScreen = ({ onChanged }: ScreenProps) => {
  // Counts finished changes. The number means nothing by itself and only makes the list's key
  // differ.
  const [reads, setReads] = useState(0)
  // Counts requests for a recovery, so that its status is read right after one instead of at the
  // next poll.
  const [asks, setAsks] = useState(0)
  const recovery = useRecovery(String(asks))
  // The state is part of the key because a recovery can change what the list should show. Going
  // from "0 reading" to "0 done" reads it again, while mere progress within "reading" doesn't.
  const list = usePcsList(`${reads} ${recovery.state}`)
  const [done, setDone] = useState<string | null>(null)
  // Keeps the PC as it was when the drawer opened, to fall back on if a newer list no longer has
  // it.
  const [open, setOpen] = useState<{ drawer: 'rename' | 'retire'; pc: Pc } | null>(null)
  const several = hasSeveralPcs(list)
  /** The PC of the open drawer, with its newest name: another PC may have renamed it meanwhile. */
  const pc = open && (list?.pcs.find(({ deviceId }) => deviceId === open.pc.deviceId) ?? open.pc)

  // Clears the last notice first, so it doesn't stand beside a drawer about another change.
  const openDrawer = (drawer: 'rename' | 'retire', opened: Pc) => {
    setDone(null)
    setOpen({ drawer, pc: opened })
  }
  const close = () => setOpen(null)
  // Used by both drawers after success only. Cancelling goes through `close`, which reads nothing
  // and leaves no notice.
  const finish = (text: string) => {
    close()
    setDone(text)
    setReads(reads + 1)
    onChanged()
  }

  return (
    <section className="side-ground one-side settings pcs">
      <header>
        <h1>{t('pcs.title')}</h1>
        <p className="intro">{list && t(several ? 'pcs.intro' : 'pcs.introAlone')}</p>
      </header>
      {done && <DoneNotice text={done} />}
      {!list && <p className="list-reading">{t('pcs.reading')}</p>}
      {list?.registered === false && <p>{t('settings.mainPc.notRegistered')}</p>}
      {list?.registered && (
        <>
          <PcsInUse list={list} onOpen={openDrawer} />
          {list.retired.length > 0 && (
            <section className="setting" aria-label={t('pcs.retired')}>
              <header>
                <h2>{t('pcs.retired')}</h2>
              </header>
              <ul className="list pcs-rows">
                {list.retired.map(retired => (
                  <RetiredPcRow key={retired.deviceId} pc={retired} />
                ))}
              </ul>
            </section>
          )}
          <RecoverySection status={recovery} onAsked={() => setAsks(asks + 1)} />
        </>
      )}
      {pc && open.drawer === 'rename' && (
        <RenamePcForm
          pc={pc}
          onNamed={name =>
            finish(t(several ? 'pcs.renamed' : 'pcs.renamedAlone', { prefix: pcFallbackName(pc), name }))
          }
          onCancel={close}
        />
      )}
      {pc && open.drawer === 'retire' && <RetirePcDrawer pc={pc} onDone={finish} onCancel={close} />}
    </section>
  )
}

interface PcsInUseProps {
  list: PcList
  /**
   * The parent owns the drawer, so a row only says which one to open and for which PC.
   */
  onOpen: (drawer: 'rename' | 'retire', pc: Pc) => void
}

/**
 * Rows for the PCs in use. The PC that somebody is sitting at has no button to retire it, so that
 * can be done only from another one. How long ago a PC was seen is measured against
 * `list.checkedAt`, the list's own time, and not the time of drawing. The firewall notice is
 * mounted only when there are several PCs, since one alone has no others to reach.
 */
const PcsInUse = ({ list, onOpen }: PcsInUseProps) => (
  <section className="setting" aria-label={t('pcs.inUse')}>
    <header>
      <h2>{t('pcs.inUse')}</h2>
    </header>
    <div className="pcs-part">
      <ul className="list pcs-rows">
        {list.pcs.map(pc => (
          <li key={pc.deviceId} className="row">
            <div>
              <b className="pcs-name">
                <PcLabel pc={pc} />
                {pc.thisPc && <span className="tag">{t('settings.mainPc.thisPc')}</span>}
              </b>
              <span className="choice-facts">
                <PcSeenTag pc={pc} now={list.checkedAt} />
              </span>
            </div>
            <div className="buttons">
              <button
                type="button"
                className="button"
                aria-label={t('pcs.renameLabel', { name: pcDisplayName(pc) })}
                onClick={() => onOpen('rename', pc)}
              >
                {t('pcs.rename')}
              </button>
              {!pc.thisPc && (
                <button
                  type="button"
                  className="button"
                  aria-label={t('pcs.reportLabel', { name: pcDisplayName(pc) })}
                  onClick={() => onOpen('retire', pc)}
                >
                  {t('pcs.report')}
                </button>
              )}
            </div>
          </li>
        ))}
      </ul>
      <p className="help">{t('pcs.replaceHint')}</p>
      {hasSeveralPcs(list) && <LanFirewallNotice />}
    </div>
  </section>
)
