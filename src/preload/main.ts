import { contextBridge, ipcRenderer } from 'electron'
import { createAppBridge } from './app-bridge'

export type { AppBridge } from './app-bridge'

contextBridge.exposeInMainWorld('appBridge', createAppBridge(ipcRenderer))
