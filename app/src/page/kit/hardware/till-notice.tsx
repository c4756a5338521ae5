import { DoneNotice } from '../inputs/notice.tsx'
import { DrawerNotice, type openDrawerForCash } from './cash-drawer.tsx'

export interface TillDone {
  text: string
  drawer: ReturnType<typeof openDrawerForCash> | null
}

export const TillNotice = ({ done }: { done: TillDone | null }) =>
  done && <DoneNotice text={done.text}>{done.drawer && <DrawerNotice opening={done.drawer} />}</DoneNotice>
