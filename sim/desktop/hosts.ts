/** Where a host of the simulated world really listens, by the rules that the browser has too. */
export function mappedAddress(address: string): { url: URL; host: string } {
  const url = new URL(withoutTls(address))
  const { host } = url
  for (const rule of (process.env.SIM_HOSTS ?? '').split(',')) {
    const [, from, to] = /^\s*MAP\s+(\S+)\s+(\S+)\s*$/i.exec(rule) ?? []
    if (to && from === `${url.hostname}:${url.port || 80}`) url.host = to
  }
  return { url, host }
}

/** The simulated cloud has no certificates: what its hosts are asked over TLS, they are asked without. */
export function withoutTls(address: string): string {
  const { protocol, hostname } = new URL(address)
  const isSimulated = process.env.SIM_HOSTS?.includes(`MAP ${hostname}:80 `)
  return protocol === 'https:' && isSimulated ? address.replace('https:', 'http:') : address
}
