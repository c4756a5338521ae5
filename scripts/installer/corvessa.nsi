; For one user account: an update starts without a question, and so can't ask for an administrator's approval.
; The pharmacy's records lie in other folders, which nothing here touches.
;
;   /S            asks and shows nothing
;   --updated     started by the program that it replaces
;   --force-run   opens the program afterwards, the old one if the new one couldn't take its place

Unicode true
Target amd64-unicode
!include FileFunc.nsh
!include LogicLib.nsh
!include WinVer.nsh

Name "Corvessa"
OutFile "${INSTALLER}"
Icon "${ICON}"
UninstallIcon "${ICON}"
BrandingText " "
ManifestDPIAware true
RequestExecutionLevel user
SetCompressor /SOLID lzma
VIProductVersion "${NUMBERS}"
VIAddVersionKey ProductName "Corvessa"
VIAddVersionKey ProductVersion "${VERSION}"
VIAddVersionKey FileVersion "${VERSION}"
VIAddVersionKey FileDescription "Corvessa Setup"
VIAddVersionKey LegalCopyright ""
!ifdef SIGN
  !uninstfinalize '${SIGN} "%1"'
!endif

AutoCloseWindow true
ShowInstDetails nevershow
ShowUninstDetails nevershow
Page instfiles
UninstallText "This removes the program. The pharmacy's records stay on this PC."
UninstPage uninstConfirm
UninstPage instfiles

!define LISTED "Software\Microsoft\Windows\CurrentVersion\Uninstall\Corvessa"

; The folder is always the same, whatever the command line says: it is removed with all that is in it.
!macro FOLDER
  SetShellVarContext current
  StrCpy $INSTDIR "$LOCALAPPDATA\Programs\Corvessa"
!macroend

Function .onInit
  ${IfNot} ${AtLeastWin10}
    MessageBox MB_OK|MB_ICONSTOP "Corvessa needs Windows 10 or later. Nothing was installed on this PC." /SD IDOK
    Abort
  ${EndIf}
  !insertmacro FOLDER
FunctionEnd

Function un.onInit
  !insertmacro FOLDER
FunctionEnd

; Moves the program's folder away as soon as the program has ended. When it goes on running, the folder stays.
!macro MOVE_AWAY
  ${For} $0 1 120
    RMDir /r "$INSTDIR.old"
    ClearErrors
    FileOpen $1 "$INSTDIR\Corvessa.exe" a
    ${IfNot} ${Errors}
      FileClose $1
      Rename "$INSTDIR" "$INSTDIR.old"
      ${IfNot} ${Errors}
        ${Break}
      ${EndIf}
    ${EndIf}
    ${If} $0 = 10
    ${AndIf} ${Cmd} `MessageBox MB_OKCANCEL|MB_ICONEXCLAMATION "Corvessa is still open. Please close it, then choose OK." /SD IDOK IDCANCEL`
      ${Break}
    ${EndIf}
    Sleep 500
  ${Next}
!macroend

Function Open
  ${GetParameters} $0
  ClearErrors
  ${GetOptions} $0 "--force-run" $1
  ${IfNot} ${Errors}
  ${OrIfNot} ${Silent}
    SetOutPath "$PROFILE"
    Exec '"$INSTDIR\Corvessa.exe"'
  ${EndIf}
FunctionEnd

Section
  ; Beside the old program, which may still run. Whatever goes wrong until the folders are swapped leaves it as it is.
  RMDir /r "$INSTDIR.unpacking"
  SetOutPath "$INSTDIR.unpacking"
  ClearErrors
  File /r "${PROGRAM}/*"
  WriteUninstaller "$INSTDIR.unpacking\Uninstall.exe"
  ${If} ${Errors}
    Abort "There is no room for the program."
  ${EndIf}
  SetOutPath "$PROFILE"

  ; A virus scanner reads what was just unpacked. The old program stays until the new one can be moved.
  ${For} $0 1 120
    RMDir /r "$INSTDIR.new"
    ClearErrors
    Rename "$INSTDIR.unpacking" "$INSTDIR.new"
    ${IfNot} ${Errors}
      ${Break}
    ${EndIf}
    Sleep 500
  ${Next}
  ${IfNot} ${FileExists} "$INSTDIR.new\Corvessa.exe"
    Abort "Another program holds what was unpacked."
  ${EndIf}

  ${If} ${FileExists} "$INSTDIR\Corvessa.exe"
    !insertmacro MOVE_AWAY
    ${If} ${FileExists} "$INSTDIR\Corvessa.exe"
      Abort "Corvessa is still open."
    ${EndIf}
  ${Else}
    RMDir /r "$INSTDIR"
  ${EndIf}
  ClearErrors
  Rename "$INSTDIR.new" "$INSTDIR"
  ${If} ${Errors}
    Rename "$INSTDIR.old" "$INSTDIR"
    Abort "The program couldn't take its place."
  ${EndIf}
  RMDir /r "$INSTDIR.old"

  CreateShortCut "$SMPROGRAMS\Corvessa.lnk" "$INSTDIR\Corvessa.exe"
  ${GetParameters} $0
  ClearErrors
  ${GetOptions} $0 "--updated" $1
  ${If} ${Errors} ; an update doesn't bring it back to a desktop that it was removed from
    CreateShortCut "$DESKTOP\Corvessa.lnk" "$INSTDIR\Corvessa.exe"
  ${EndIf}
  WriteRegStr HKCU "${LISTED}" "DisplayName" "Corvessa"
  WriteRegStr HKCU "${LISTED}" "DisplayVersion" "${VERSION}"
  WriteRegStr HKCU "${LISTED}" "DisplayIcon" "$INSTDIR\Corvessa.exe"
  WriteRegStr HKCU "${LISTED}" "Publisher" "Corvessa"
  WriteRegStr HKCU "${LISTED}" "InstallLocation" "$INSTDIR"
  WriteRegStr HKCU "${LISTED}" "UninstallString" '"$INSTDIR\Uninstall.exe"'
  WriteRegStr HKCU "${LISTED}" "QuietUninstallString" '"$INSTDIR\Uninstall.exe" /S'
  WriteRegDWORD HKCU "${LISTED}" "EstimatedSize" ${KILOBYTES}
  WriteRegDWORD HKCU "${LISTED}" "NoModify" 1
  WriteRegDWORD HKCU "${LISTED}" "NoRepair" 1
SectionEnd

Function .onInstSuccess
  Call Open
FunctionEnd

Function .onInstFailed
  SetOutPath "$PROFILE"
  RMDir /r "$INSTDIR.unpacking"
  RMDir /r "$INSTDIR.new"
  SetErrorLevel 2
  Call Open
FunctionEnd

Section Uninstall
  SetOutPath "$PROFILE"
  !insertmacro MOVE_AWAY
  ${If} ${FileExists} "$INSTDIR\Corvessa.exe"
    SetErrorLevel 2
    Abort "Corvessa is still open."
  ${EndIf}
  RMDir /r "$INSTDIR.old"
  RMDir /r "$LOCALAPPDATA\${DOWNLOADS}"
  Delete "$SMPROGRAMS\Corvessa.lnk"
  Delete "$DESKTOP\Corvessa.lnk"
  DeleteRegKey HKCU "${LISTED}"
SectionEnd
