import { ComingPlace } from '../../coming-place.tsx'

export const SettingsScreen = () => <ComingPlace screen="settings" />
