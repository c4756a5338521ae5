/** Windows' own dialogs, and calls that concern the program as a whole. */
import koffi from 'koffi'
import type { FileQuestion } from '../desktop.ts'

const user32 = koffi.load('user32.dll')
const comdlg32 = koffi.load('comdlg32.dll')
const shell32 = koffi.load('shell32.dll')
const ole32 = koffi.load('ole32.dll')

koffi.struct('OPENFILENAMEW', {
  lStructSize: 'uint32',
  hwndOwner: 'void *',
  hInstance: 'void *',
  lpstrFilter: 'void *',
  lpstrCustomFilter: 'void *',
  nMaxCustFilter: 'uint32',
  nFilterIndex: 'uint32',
  lpstrFile: 'void *',
  nMaxFile: 'uint32',
  lpstrFileTitle: 'void *',
  nMaxFileTitle: 'uint32',
  lpstrInitialDir: 'str16',
  lpstrTitle: 'str16',
  Flags: 'uint32',
  nFileOffset: 'uint16',
  nFileExtension: 'uint16',
  lpstrDefExt: 'str16',
  lCustData: 'intptr',
  lpfnHook: 'void *',
  lpTemplateName: 'void *',
  pvReserved: 'void *',
  dwReserved: 'uint32',
  FlagsEx: 'uint32',
})
const getOpenFile = comdlg32.func('bool __stdcall GetOpenFileNameW(_Inout_ OPENFILENAMEW *question)')
const getSaveFile = comdlg32.func('bool __stdcall GetSaveFileNameW(_Inout_ OPENFILENAMEW *question)')
const getForegroundWindow = user32.func('void * __stdcall GetForegroundWindow()')
const messageBox = user32.func('int __stdcall MessageBoxW(void *owner, str16 text, str16 title, uint32 kind)')

const keepFolder = 0x8
const noReadOnlyBox = 0x4
const explorerStyle = 0x80000
const askToReplace = 0x2
const mustExist = 0x1800

/**
 * Resolves to the chosen path, or to null when the dialog gives no file, be it that the user
 * cancelled or that the dialog failed. Rejects when the call itself can't be made.
 */
export const askForFile = async (question: FileQuestion & { folder: string }): Promise<string | null> => {
  const save = question.mode === 'save'
  // Both texts lie in one buffer. It is read after the dialog, so neither text is freed while the dialog is open.
  const filter = Buffer.from(`${question.kind}\0*.${question.extension}\0\0`, 'utf16le')
  // 65,536 zeroed bytes for the path, then the filter. For the kind "Texts" and the extension
  // "txt" the filter reads "Texts", null, "*.txt", null, null: pairs of label and pattern, with an
  // extra null to end the list.
  const texts = Buffer.concat([Buffer.alloc(65_536), filter])
  // A view on the same memory, not a copy, so the path that the dialog writes shows up here.
  // `nMaxFile` counts UTF-16 characters, not bytes: 65,536 / 2 = 32,768.
  const chosen = texts.subarray(0, 65_536)
  chosen.write(question.name, 'utf16le')
  const asked = {
    lStructSize: koffi.sizeof('OPENFILENAMEW'),
    hwndOwner: getForegroundWindow(), // the program's window: the user has just worked in it
    lpstrFilter: texts.subarray(chosen.length),
    nFilterIndex: 1,
    lpstrFile: chosen,
    nMaxFile: chosen.length / 2,
    lpstrInitialDir: question.folder,
    lpstrTitle: question.title,
    Flags: keepFolder | noReadOnlyBox | explorerStyle | (save ? askToReplace : mustExist),
  }
  // On a thread of its own, so that main goes on.
  const answered = await new Promise<boolean>((resolve, reject) => {
    // The two functions take the same structure, so that the mode decides just the function and
    // one flag.
    const call = save ? getSaveFile : getOpenFile
    call.async(asked, (error: Error | null, answer: boolean) => (error ? reject(error) : resolve(answer)))
  })
  // The path ends at the first null; what follows in the buffer is padding or the rest of a longer
  // name that stood there before.
  return answered ? (chosen.toString('utf16le').split('\0')[0] ?? null) : null
}

/**
 * Resolves to true for the Yes button (6) and to false for any other answer. The second button,
 * No, is the preset one, so a hasty Enter doesn't agree to anything.
 */
export const yesOrNo = (title: string, text: string): Promise<boolean> => {
  const warnsAndWaits = 0x4 | 0x30 | 0x100 // MB_YESNO, MB_ICONWARNING and MB_DEFBUTTON2
  return new Promise((resolve, reject) =>
    messageBox.async(getForegroundWindow(), text, title, warnsAndWaits, (error: Error | null, answer: number) =>
      error ? reject(error) : resolve(answer === 6),
    ),
  )
}

/**
 * Resolves once the box is closed, and also when it couldn't be shown: the callback ignores its
 * error, so a caller that is reporting a failure doesn't get a second one.
 */
export const errorBox = (title: string, text: string): Promise<void> => {
  const errorIcon = 0x10
  const onTop = 0x50000 // MB_SETFOREGROUND and MB_TOPMOST: there may be no window of ours to stand before
  return new Promise(resolve => messageBox.async(null, text, title, errorIcon | onTop, () => resolve()))
}

const shellExecute = shell32.func(
  'intptr __stdcall ShellExecuteW(void *owner, str16 verb, str16 file, str16 parameters, str16 folder, int show)',
)
/**
 * ShellExecuteW answers with a number above 32 when it succeeded; 32 and below are error codes. So
 * 2 throws and 42 passes.
 */
export const openLink = (link: string): void => {
  if (Number(shellExecute(null, 'open', link, null, null, 1)) <= 32) throw new Error(`Windows couldn't open ${link}`)
}

const allowSetForegroundWindow = user32.func('bool __stdcall AllowSetForegroundWindow(uint32 process)')
/** Lets another program's window, that of the copy that runs, come to the front in place of this one's. */
export const yieldFront = (): void => void allowSetForegroundWindow(0xffffffff)

const setAppId = shell32.func('int32 __stdcall SetCurrentProcessExplicitAppUserModelID(str16 id)')
export const takeAppId = (id: string): void => void setAppId(id)

// Must keep Windows' layout of 16 bytes: 4 + 2 + 2 + 8. The parts of each known folder below are
// written in this order.
koffi.struct('GUID', { a: 'uint32', b: 'uint16', c: 'uint16', d: koffi.array('uint8', 8) })
const getKnownFolder = shell32.func(
  'int32 __stdcall SHGetKnownFolderPath(GUID *folder, uint32 flags, void *token, _Out_ void **path)',
)
const freeTaskMemory = ole32.func('void __stdcall CoTaskMemFree(void *memory)')
/**
 * The keys are also the names that `knownFolder` accepts, since its parameter type is taken from
 * them.
 */
const knownFolders = {
  documents: { a: 0xfdd39ad0, b: 0x238f, c: 0x46af, d: [0xad, 0xb4, 0x6c, 0x85, 0x48, 0x03, 0x69, 0xc7] },
  roamingData: { a: 0x3eb685db, b: 0x65f9, c: 0x4cf6, d: [0xa0, 0x3a, 0xe3, 0xef, 0x65, 0x72, 0x9f, 0x3d] },
}
/**
 * Windows answers 0 for success and allocates the path itself. The text is decoded up to its
 * closing null (that is the -1) before the memory goes back; the other way round it would be read
 * after it was freed.
 */
export const knownFolder = (folder: keyof typeof knownFolders): string => {
  const found = [null]
  const failed = getKnownFolder(knownFolders[folder], 0, null, found)
  if (failed) throw new Error(`Windows didn't say where the folder ${folder} is (${failed})`)
  const path: string = koffi.decode(found[0], 'char16_t', -1)
  freeTaskMemory(found[0])
  return path
}
