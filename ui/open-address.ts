import { bridge, bridgeHas } from './bridge'

/** Opens an address in the system's browser. */
export async function openAddress(address: string): Promise<void> {
  if (bridgeHas('openExternalUrl')) await bridge.openExternalUrl(address)
  else window.open(address)
}
