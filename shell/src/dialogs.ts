import { execFile } from 'node:child_process'
import { readFile, rm } from 'node:fs/promises'
import path from 'node:path'
import { promisify } from 'node:util'
import type { FileQuestion } from './desktop.ts'
import { askForWholeName } from './whole-name.ts'

const windows = process.platform === 'win32' ? await import('./windows/dialogs.ts') : null
const run = promisify(execFile)

/** On Linux the program zenity shows the dialogs. It answers with code 1 when the user cancels. */
const zenity = async (dialog: string[]): Promise<string | null> => {
  try {
    return (await run('zenity', dialog)).stdout.replace(/\n$/, '')
  } catch (error) {
    if (error instanceof Error && 'code' in error && error.code === 1) return null
    throw error
  }
}

export const askForFile = (question: FileQuestion, documents: string): Promise<string | null> =>
  askForWholeName(
    question,
    () => askOnce(question, documents),
    name => mayReplace(question.title, question.replaces(name)),
  )

const mayReplace = async (title: string, text: string): Promise<boolean> => {
  if (windows) return windows.yesOrNo(title, text)
  return (await zenity(['--question', '--no-markup', `--title=${title}`, `--text=${text}`])) !== null
}

const askOnce = async (question: FileQuestion, documents: string): Promise<string | null> => {
  if (windows) return windows.askForFile({ ...question, folder: documents })
  const saving = question.mode === 'save' ? ['--save', `--filename=${path.join(documents, question.name)}`] : []
  const filter = `--file-filter=${question.kind} | *.${question.extension}`
  return zenity(['--file-selection', `--title=${question.title}`, filter, ...saving])
}

/** What a test has written in place of the user: the path that it chose, taken once. */
export const takeAnswer = async (file: string): Promise<string | null> => {
  const chosen = await readFile(file, 'utf8').catch(() => '')
  await rm(file, { force: true })
  return chosen.trim() || null
}

export const errorBox = async (title: string, text: string): Promise<void> => {
  console.error(`${title}: ${text}`)
  if (windows) await windows.errorBox(title, text)
  else await zenity(['--error', '--no-markup', `--title=${title}`, `--text=${text}`]).catch(() => {}) // it is logged, too
}

export const openLink = async (link: string): Promise<void> => {
  const { protocol, href } = new URL(link)
  if (protocol !== 'https:' && protocol !== 'mailto:') throw new Error(`This is no link to open outside: ${link}`)
  if (windows) windows.openLink(href)
  else await run('xdg-open', [href])
}
