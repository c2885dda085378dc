/** Where a host of the simulated world really listens, by the rules that the browser has too. */
export function mappedAddress(address: string): { url: URL; host: string } {
  const url = new URL(address)
  const port = url.port || (url.protocol === 'https:' ? '443' : '80')
  const { host } = url
  for (const rule of (process.env.SIM_HOSTS ?? '').split(',')) {
    const [, from, to] = /^\s*MAP\s+(\S+)\s+(\S+)\s*$/i.exec(rule) ?? []
    if (to && (from === url.hostname || from === `${url.hostname}:${port}`)) url.host = to
  }
  return { url, host }
}
