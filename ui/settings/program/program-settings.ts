/** What the cards of the program tab edit in place, with the values that it starts with. */
export const startSettings = () => ({
  programSettings: {
    minimizeToTray: true,
    autoStart: true,
    checkUpdateOnStartup: true,
    isVoice: true,
    /** hours between two retries of failed tasks; 0 is off, none an emptied field */
    autoRetryFailed: 2 as number | null,
    computerAlias: '',
  },
  fileSettings: {
    downloadDir: '',
    /** days */
    saveDays: 7,
    /** days; none is an emptied field */
    logSaveDays: 30 as number | null,
  },
  uiSettings: { darkTheme: false },
  securitySettings: { closePassword: '' },
  bindingInfo: { company_name: '', store_name: '' },
})

type Settings = ReturnType<typeof startSettings>
export type ProgramSettings = Settings['programSettings']
export type FileSettings = Settings['fileSettings']
export type UiSettings = Settings['uiSettings']
export type SecuritySettings = Settings['securitySettings']
export type BindingInfo = Settings['bindingInfo']
