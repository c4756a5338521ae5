/*
 * Shows a notice while the Windows firewall keeps this PC from the others, and offers to allow the
 * connection where that is possible. The state is read once on mount, then again at growing
 * intervals for as long as it is wrong. Asking for permission also answers with the new state,
 * which takes precedence over a read still under way.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type { FirewallAsked, LanAnswer, LanFirewall } from '../../../../shared/device-setup.ts'
import { t } from '../../../../shared/texts/index.ts'
import { callLan } from '../../../kit/clients/device-client.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { DoneNotice } from '../../../kit/inputs/notice.tsx'
import { useNewestRead } from '../../../kit/reads/newest-read.ts'
import { readWithBackoff } from './read-with-backoff.ts'

/**
 * Gives null for a failed answer or one about something else, so callers can keep the state they
 * already have.
 */
const saysFirewall = (answer: LanAnswer) => (answer.ok && 'firewall' in answer ? answer : null)

/** Whether Windows lets this PC reach the others, and what to do when it doesn't. */
export const LanFirewallNotice = () => {
  const [firewall, setFirewall] = useState<LanFirewall | null>(null)
  const [asked, setAsked] = useState<'asking' | FirewallAsked | null>(null)
  const reads = useNewestRead()
  // Not knowing yet doesn't count as wrong, so nothing flashes up before the first answer.
  const isWrong = firewall !== null && firewall !== 'allowed'

  const read = useEffectEvent(() => {
    void reads.take(callLan({ kind: 'lanFirewall' }), answer => {
      const said = saysFirewall(answer)
      if (said) setFirewall(said.firewall)
    })
  })
  useEffect(() => read(), [])
  // Depends on the boolean, so a change from one wrong state to another doesn't restart the waits.
  // Once the firewall is allowed, the returned function ends them.
  useEffect(() => (isWrong ? readWithBackoff(() => read()) : undefined), [isWrong])

  const allow = async () => {
    if (asked === 'asking') return
    setAsked('asking')
    const said = saysFirewall(await callLan({ kind: 'allowLanFirewall' }))
    // A read that is under way doesn't know of the change.
    reads.drop()
    if (said) setFirewall(said.firewall)
    // Without a usable answer the request counts as not added, and the button can be pressed
    // again.
    setAsked(said?.asked ?? 'notAdded')
  }

  if (!isWrong) {
    return firewall === 'allowed' && asked === 'added' && <DoneNotice text={t('pcs.firewall.allowed')} />
  }
  return (
    <div className="to-decide pcs-firewall" role="status">
      <p>
        <Icon name="wifi" />
        <b>{t(`pcs.firewall.${firewall}.title`)}</b>
      </p>
      <p>{t(`pcs.firewall.${firewall}.what`)}</p>
      {(asked === 'declined' || asked === 'notAdded') && (
        <p>
          <b>{t(`pcs.firewall.${asked}`)}</b>
        </p>
      )}
      {firewall === 'notAllowed' && (
        <button type="button" className="button" aria-disabled={asked === 'asking'} onClick={() => void allow()}>
          {t(asked === 'asking' ? 'pcs.firewall.asking' : 'pcs.firewall.allow')}
        </button>
      )}
    </div>
  )
}
