import { mappedAddress } from './hosts'

/** What the program itself asks finds the hosts of the simulated world where its pages find them. */
export function findShopHosts() {
  const { fetch } = globalThis
  globalThis.fetch = (input, init) =>
    fetch(input instanceof Request ? input : mappedAddress(String(input)).url, init)
}
