import { contextBridge, ipcRenderer } from 'electron'
import { createAppBridge } from './app-bridge'

// The manual comes from the web: it may open links and nothing else.
const { openExternalUrl } = createAppBridge(ipcRenderer)

contextBridge.exposeInMainWorld('appBridge', { openExternalUrl })
