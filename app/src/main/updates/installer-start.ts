/** Starts an installer that has passed its test, and sees to it that the program opens again afterwards. */
import { startDetached } from '@corvessa/shell/system'
import { startPowerShell } from '../powershell.ts'

/** The installer's process id, or null when it didn't start. */
export const startInstaller = async (installer: string, runAfter: boolean): Promise<number | null> => {
  const args = ['--updated', '/S', ...(runAfter ? ['--force-run'] : [])]
  return startDetached(installer, { args }).catch(() => null)
}

const WAIT_SECONDS = 900
const GRACE_SECONDS = 5

/**
 * The installer opens the program by itself. In case it fails to, this waits for its end and looks. The program finds the
 * browser for its window by the names of the folders, which this script's own environment doesn't have.
 */
const REOPEN_SCRIPT = `$ErrorActionPreference = 'SilentlyContinue'
Wait-Process -Id $env:CORVESSA_INSTALLER_PID -Timeout $env:CORVESSA_WAIT_SECONDS
if (Get-Process -Id $env:CORVESSA_INSTALLER_PID) { exit 3 }
Start-Sleep -Seconds $env:CORVESSA_GRACE_SECONDS
if (Get-Process -Name $env:CORVESSA_NAME) { exit }
$env:APPDATA = [Environment]::GetFolderPath('ApplicationData')
$env:LOCALAPPDATA = [Environment]::GetFolderPath('LocalApplicationData')
$env:ProgramFiles = [Environment]::GetFolderPath('ProgramFiles')
\${env:ProgramFiles(x86)} = [Environment]::GetFolderPath('ProgramFilesX86')
Start-Process -FilePath $env:CORVESSA_EXE`

/** Nothing is lost when it doesn't start: the installer has been told to open the program. */
export const reopenAfter = async (installerPid: number, name: string, executable: string): Promise<boolean> => {
  try {
    await startPowerShell(REOPEN_SCRIPT, {
      CORVESSA_INSTALLER_PID: String(installerPid),
      CORVESSA_WAIT_SECONDS: String(WAIT_SECONDS),
      CORVESSA_GRACE_SECONDS: String(GRACE_SECONDS),
      CORVESSA_NAME: name,
      CORVESSA_EXE: executable,
    })
    return true
  } catch {
    return false
  }
}
