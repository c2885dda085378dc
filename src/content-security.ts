import { app, session } from 'electron'
import { contentSecurityPolicy } from './shared/content-security-policy'
import { getDeployment } from './shared/deployment'

let cspHeadersRegistered = false

/**
 * Adds the page's policy to every response of the default web context. That context outlives all
 * windows, so the hook is attached once. The development server needs more than the policy grants.
 */
export function registerCspHeadersOnce() {
  if (cspHeadersRegistered) return
  cspHeadersRegistered = true
  if (!app.isPackaged) return
  const policy = contentSecurityPolicy(getDeployment())
  session.defaultSession.webRequest.onHeadersReceived((details, callback) => {
    callback({
      responseHeaders: { ...details.responseHeaders, 'Content-Security-Policy': [policy] },
    })
  })
}
