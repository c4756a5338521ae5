import { Fragment, useState } from 'react'
import type {
  AddedPharmacy,
  OwnerBusiness,
  OwnerPharmacy,
  ReplaceOrAdd,
  ShownCode,
} from '../../../shared/device-setup.ts'
import { t } from '../../../shared/texts/index.ts'
import { HelpLine } from '../../kit/inputs/help-line.tsx'
import { marks } from '../../kit/keys/marks.ts'
import { ViewSwitch } from '../../kit/lists/view-switch.tsx'
import { AddPharmacyForm } from './add-pharmacy-form.tsx'
import { BrandSide } from './brand-side.tsx'
import { ChoosePharmacyForm } from './choose-pharmacy-form.tsx'
import { OwnerSignInForm } from './owner-sign-in-form.tsx'
import { PairingPanel } from './pairing-panel.tsx'
import { PharmacyAddedPanel } from './pharmacy-added-panel.tsx'
import { ReplaceOrAddForm } from './replace-or-add-form.tsx'
import { SignupForm } from './signup-form.tsx'
import './welcome.css'

interface WelcomeScreenProps {
  /** Whether this PC may be added with a code. */
  codes: boolean
  /** This computer was a pharmacy's PC before, so its Owner has signed up already. */
  wasPc?: boolean | undefined
  /** Set while the PC is being added with a code. The code is null when it has run out. */
  pairing?: { code: ShownCode | null }
  /** Set when the signed-in Owner's pharmacy has PCs already. */
  replacing?: ReplaceOrAdd
}

type Mode = 'signUp' | 'signIn'

/**
 * The screen of a PC that is in no pharmacy yet. Its panels only send requests to the main process, which loads the page again
 * once the PC is set up.
 */
export const WelcomeScreen = ({ codes, wasPc, ...begun }: WelcomeScreenProps) => {
  const [mode, setMode] = useState<Mode>(wasPc ? 'signIn' : 'signUp')
  const [pairing, setPairing] = useState(begun.pairing ?? null)
  const [replacing, setReplacing] = useState(begun.replacing ?? null)
  const [pharmacies, setPharmacies] = useState<OwnerPharmacy[] | null>(null)
  const [adding, setAdding] = useState<OwnerBusiness | null>(null)
  const [added, setAdded] = useState<AddedPharmacy | null>(null)

  const backToSignIn = () => {
    setPairing(null)
    setReplacing(null)
    setPharmacies(null)
    setAdding(null)
    setAdded(null)
    setMode('signIn')
  }

  const replaceInAdded = (status: ReplaceOrAdd) => {
    setAdding(null)
    setAdded(null)
    setReplacing(status)
  }

  const panelNow = () => {
    if (pairing) return <PairingPanel key="pairing" code={pairing.code} onLeave={backToSignIn} />
    if (added) {
      return <PharmacyAddedPanel key="added" pharmacy={added} onReplacing={replaceInAdded} onLeave={backToSignIn} />
    }
    if (adding) {
      return (
        <AddPharmacyForm key={adding.businessId} business={adding} onAdded={setAdded} onBack={() => setAdding(null)} />
      )
    }
    if (replacing) {
      return <ReplaceOrAddForm key="replacing" status={replacing} onLeave={backToSignIn} onAdding={setAdding} />
    }
    if (pharmacies) {
      return (
        <ChoosePharmacyForm
          key="pharmacies"
          pharmacies={pharmacies}
          onReplacing={setReplacing}
          onAdding={setAdding}
          onLeave={backToSignIn}
        />
      )
    }
    return (
      <Fragment key={mode}>
        <ViewSwitch
          label={t('welcome.modeLabel')}
          views={['signUp', 'signIn']}
          shown={mode}
          labelOf={one => (one === 'signUp' ? t('welcome.modeSignUp') : t('welcome.modeSignIn'))}
          onShow={setMode}
        />
        {mode === 'signUp' ? (
          <SignupForm />
        ) : (
          <OwnerSignInForm
            codes={codes}
            onPharmacies={setPharmacies}
            onReplacing={setReplacing}
            onPairing={code => setPairing({ code })}
          />
        )}
      </Fragment>
    )
  }

  const panel = panelNow()
  const topic = adding || added ? 'addPharmacy' : 'welcome'
  return (
    <main className="welcome" {...marks({ neverScanned: true })}>
      <BrandSide topic={pairing ? 'pairing' : topic} />
      {/* With a key for each panel the section is drawn anew, and begins at its top. */}
      <section key={panel.key} className="welcome-panel" aria-label={t('welcome.panelLabel')}>
        {panel}
        <HelpLine />
      </section>
    </main>
  )
}
