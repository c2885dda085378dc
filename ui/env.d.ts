import type { AppBridge } from '../src/preload/main'

declare global {
  interface Window {
    /** published by the main window's bridge script; absent when the page runs in an ordinary browser */
    readonly appBridge?: AppBridge
  }
}
