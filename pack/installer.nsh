; What an update needs around the builder's own script. The terminal starts the installer of the new version
; with "/update /S /updated /D=<folder>" and ends. Whatever happens then, a terminal runs again: the old
; program stands aside until the new one is whole. The first word tells what is to be done:
;
;   /update    sees whether it can install, and hands over to a copy of this file
;   /promote   the same file with the rights of an administrator, which makes the copy in its place
;   /replace   the copy installs, by the builder's script, and starts the new program
;   /restore   when that failed, or at the next logon after a power cut: brings the old one back

!define PROGRAM "$INSTDIR\${APP_EXECUTABLE_FILENAME}"
!define ASIDE ".update-backup"
!define OLD_PROGRAM "$INSTDIR${ASIDE}\${APP_EXECUTABLE_FILENAME}"
!define RUN_ONCE "Software\Microsoft\Windows\CurrentVersion\RunOnce"
!define LEAST_FREE_MEGABYTES 1024
; Where nobody but an administrator can exchange a file.
!define PROTECTED_FOLDER "$PROGRAMFILES64\${APP_PACKAGE_NAME}-updater"
; The terminal hears a refusal for 2.5 s; then it ends.
!define REFUSAL_LIMIT_MS 2000

!macro preInit
  !ifndef BUILD_UNINSTALLER
    ${GetParameters} $R9
    StrCpy $R9 $R9 8
    ${If} $R9 == "/update "
      !insertmacro handOver
    ${ElseIf} $R9 == "/promote"
      !insertmacro handOverAsAdministrator
    ${ElseIf} $R9 == "/replace"
      !insertmacro replaceProgram
    ${ElseIf} $R9 == "/restore"
      !insertmacro restoreProgram
    ${EndIf}
  !endif
!macroend

; This file lies in the data folder, and Windows moves no folder with an open file in it.
!macro handOver
  RMDir /r "$INSTDIR${ASIDE}"
  ; The new files are first unpacked in the temporary folder.
  ${DriveSpace} $INSTDIR "/D=F /S=M" $1
  ${DriveSpace} $TEMP "/D=F /S=M" $2
  ${If} $1 < ${LEAST_FREE_MEGABYTES}
  ${OrIf} $2 < ${LEAST_FREE_MEGABYTES}
  ${OrIf} ${FileExists} "${OLD_PROGRAM}"
  ${OrIfNot} ${FileExists} "${PROGRAM}"
    !insertmacro readAge $3
    ${If} $3 > ${REFUSAL_LIMIT_MS}
      !insertmacro stayWithOldProgram
    ${EndIf}
    SetErrorLevel 3
    Quit
  ${EndIf}

  SetRegView 64
  ReadRegStr $3 HKLM "${INSTALL_REGISTRY_KEY}" InstallLocation
  ${If} $3 == ""
    !insertmacro startCopy "$LOCALAPPDATA\${APP_INSTALLER_STORE_FILE}"
  ${Else}
    ; A program that was installed for all users is replaced with the rights of an administrator. They are asked
    ; for first: a copy that lay where the user's programs can write could be another file by then. This one
    ; cannot, since an installer holds its file for as long as it runs.
    SetOutPath $TEMP
    ClearErrors
    ExecShellWait "runas" $EXEPATH "/promote /S /D=$INSTDIR"
    ${If} ${Errors}
      !insertmacro stayWithOldProgram
    ${EndIf}
  ${EndIf}
  SetErrorLevel 0
  Quit
!macroend

!macro handOverAsAdministrator
  SetOutPath $TEMP
  !insertmacro startCopy "${PROTECTED_FOLDER}\installer.exe"
  Quit
!macroend

!macro startCopy FILE
  ${GetParent} "${FILE}" $R1
  CreateDirectory $R1
  ClearErrors
  CopyFiles /SILENT $EXEPATH "${FILE}"
  ${If} ${Errors}
    SetErrors
  ${Else}
    ExecShell "open" "${FILE}" "/replace /S /D=$INSTDIR"
  ${EndIf}
  ${If} ${Errors}
    !insertmacro stayWithOldProgram
  ${EndIf}
!macroend

; The milliseconds since this process was made. On a slow PC Windows and the installer's own check of its file
; take seconds before the first line here.
!macro readAge RESULT
  System::Call 'kernel32::GetProcessTimes(p -1, *l .r4, *l, *l, *l)'
  System::Call 'kernel32::GetSystemTimeAsFileTime(*l .r5)'
  System::Int64Op $5 - $4
  Pop $5
  System::Int64Op $5 / 10000
  Pop ${RESULT}
!macroend

; Too late to refuse: the terminal may take the installer for started by now, and end.
!macro stayWithOldProgram
  !insertmacro endPrograms
  !insertmacro startProgram
!macroend

!macro replaceProgram
  ; A folder in which a process works cannot be moved.
  SetOutPath $TEMP
  ; Behind "!" a command is forgotten only once it has been carried out.
  StrCpy $R7 '"$EXEPATH" /restore /S /D=$INSTDIR'
  WriteRegStr HKCU "${RUN_ONCE}" "!${APP_GUID}" $R7
  System::Call 'advapi32::RegFlushKey(p 0x80000001)'

  !insertmacro endPrograms
  !insertmacro moveData "" ${ASIDE}
  !insertmacro move $INSTDIR "$INSTDIR${ASIDE}"
  StrCpy $R8 "not installed"
  ${If} ${FileExists} "${OLD_PROGRAM}"
    ExecWait '"$EXEPATH" /S --updated /D=$INSTDIR' $R8
  ${EndIf}
  ${If} $R8 != 0
  ${OrIfNot} ${FileExists} "${PROGRAM}"
  ${OrIfNot} ${FileExists} "$INSTDIR\resources\app.asar"
    Exec $R7
    Quit
  ${EndIf}

  ; Settings that were made for this terminal alone.
  CopyFiles /SILENT "$INSTDIR${ASIDE}\resources\*.json" "$INSTDIR\resources"
  !insertmacro moveData ${ASIDE} ""
  !insertmacro leaveTraces ".cold_update_marker"
  ; From here on there is nothing to bring back.
  Delete "${OLD_PROGRAM}"
  DeleteRegValue HKCU "${RUN_ONCE}" "!${APP_GUID}"
  !insertmacro startProgram
  RMDir /r "$INSTDIR${ASIDE}"
  Quit
!macroend

; Data that cannot be put back here is put back by the program, before it reads any.
!macro restoreProgram
  SetOutPath $TEMP
  ${If} ${FileExists} "${OLD_PROGRAM}"
    !insertmacro endPrograms
    RMDir /r $INSTDIR
    !insertmacro move "$INSTDIR${ASIDE}" $INSTDIR
  ${EndIf}
  ${If} ${FileExists} "${OLD_PROGRAM}"
    ; A folder that is held can still be copied.
    CopyFiles /SILENT "$INSTDIR${ASIDE}\*.*" $INSTDIR
  ${Else}
    DeleteRegValue HKCU "${RUN_ONCE}" "!${APP_GUID}"
  ${EndIf}
  !insertmacro moveData ${ASIDE} ""
  !insertmacro startProgram
  Quit
!macroend

; Gives the program 10 s to end by itself, then ends what still runs from its folder.
!macro endPrograms
  StrLen $R0 "$INSTDIR\"
  System::Alloc 65536
  Pop $1
  ${For} $9 1 2
    System::Call 'psapi::EnumProcesses(p r1, i 65536, *i .r2)'
    ${ForEach} $3 0 $2 + 4
      System::Call '*$1(&v$3, i .r4)'
      ; may be looked at, waited for and ended
      System::Call 'kernel32::OpenProcess(i 0x101001, i 0, i r4) p .r5'
      System::Call 'kernel32::QueryFullProcessImageNameW(p r5, i 0, w .r6, *i ${NSIS_MAX_STRLEN}) i .r7'
      StrCpy $8 $6 $R0
      ${If} $7 <> 0
      ${AndIf} $8 == "$INSTDIR\"
        ${If} $9 = 2
          System::Call 'kernel32::TerminateProcess(p r5, i 1)'
        ${ElseIf} $6 == "${PROGRAM}"
          System::Call 'kernel32::WaitForSingleObject(p r5, i 10000)'
        ${EndIf}
      ${EndIf}
      System::Call 'kernel32::CloseHandle(p r5)'
    ${Next}
  ${Next}
  System::Free $1
!macroend

; The data folder, under all names that the program has had.
!macro moveData FROM TO
  !insertmacro move "$APPDATA\olvane-tavrik${FROM}" "$APPDATA\olvane-tavrik${TO}"
  !insertmacro move "$APPDATA\澜舟印坊${FROM}" "$APPDATA\澜舟印坊${TO}"
  !insertmacro move "$APPDATA\self-service-print-system${FROM}" "$APPDATA\self-service-print-system${TO}"
  !insertmacro move "$APPDATA\self-service-printing${FROM}" "$APPDATA\self-service-printing${TO}"
!macroend

; Scanners read what is new, and a folder stays in its place for so long.
!macro move FROM TO
  ${For} $0 1 40
    Rename "${FROM}" "${TO}"
    ${If} ${FileExists} "${TO}\*.*"
    ${OrIfNot} ${FileExists} "${FROM}\*.*"
      ${ExitFor}
    ${EndIf}
    Sleep 250
  ${Next}
!macroend

!macro startProgram
  ${StdUtils.ExecShellAsUser} $0 "${PROGRAM}" "open" ""
  ${If} $0 != "ok"
  ${AndIf} $0 != "fallback"
    Exec '"${PROGRAM}"'
  ${EndIf}
!macroend

; After an update the traces are left when the data is back in its place.
!macro customInstall
  ${IfNot} ${isUpdated}
    !insertmacro leaveTraces ".reinstall_marker"
  ${EndIf}
!macroend

; Not there, or out of reach, for a program that was installed for one user.
!macro customUnInstall
  RMDir /r "${PROTECTED_FOLDER}"
!macroend

; What the program finds among its data: how it was installed, and a copy of its archive.
!macro leaveTraces MARKER
  SetShellVarContext current
  StrCpy $0 "$APPDATA\${APP_PACKAGE_NAME}"
  CreateDirectory "$0\backup\${VERSION}"
  CopyFiles /SILENT "$INSTDIR\resources\app.asar" "$0\backup\${VERSION}\app.pack"
  FileOpen $1 "$0\${MARKER}" w
  FileClose $1
  ${If} $installMode == "all"
    SetShellVarContext all
  ${EndIf}
!macroend

; The builder's own test waits for a click, also in a silent run.
!macro customUnInstallCheck
  ${IfNot} ${Errors}
  ${AndIf} $R0 <> 0
    MessageBox MB_OK|MB_ICONEXCLAMATION "$(uninstallFailed): $R0" /SD IDOK
    SetErrorLevel 2
    Quit
  ${EndIf}
!macroend
!macro customUnInstallCheckCurrentUser
  !insertmacro customUnInstallCheck
!macroend
