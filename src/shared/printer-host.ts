/** The PC in the path of a share: `PC` of `\\PC\printer`. Empty without one. */
export const pcOfShare = (path: string) => /^\\\\([^\\]+)\\/.exec(path)?.[1] ?? ''

/** The same path without its PC. */
export const withoutPc = (path: string) => path.replace(/^\\\\[^\\]+\\/, '')

/** The address that the name of a TCP/IP port holds. Empty without one. */
export const addressInPort = (portName: string) => /\d+(?:\.\d+){3}/.exec(portName)?.[0] ?? ''

/** A server as its PC is called: Windows writes `\\PC`. */
export const bareServerName = (serverName: string) => serverName.replace(/^[\\/\s]+|[\\/\s]+$/g, '')
