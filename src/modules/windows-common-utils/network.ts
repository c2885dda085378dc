import net from 'node:net'
import { caches, isFresh } from './caches'
import type { TcpProbeResult } from './types'

/** Above so many kept answers the old ones are thrown out. */
const MANY = 500

export const REFUSED = 'ECONNREFUSED'

/**
 * Does a port take a connection? An answer holds for 30 s, whatever time limit it was found with. Only a
 * refusal is asked for again: it costs no waiting, and may end with the job that a printer is at.
 */
export async function testNetworkConnection(
  host: string,
  port: number,
  timeout = 2000,
): Promise<TcpProbeResult> {
  const { _networkProbeCache: cache, _networkProbeCacheTTL: timeToLive } = caches
  const key = `${host}:${port}`
  const kept = cache.get(key)
  const holds = kept && kept.reason !== REFUSED && isFresh(kept, timeToLive)
  const probe = holds ? kept : await connect(host, port, timeout)
  if (probe !== kept) {
    if (cache.size > MANY) {
      for (const [old, entry] of cache) if (!isFresh(entry, timeToLive)) cache.delete(old)
    }
    cache.set(key, { ...probe, timestamp: Date.now() })
  }
  const { open, reason } = probe
  return { success: open, host, port, open, ...(open ? {} : { reason }) }
}

export async function _testTcpPort(host: string, port: number, timeout = 2500): Promise<boolean> {
  const { success, open } = await testNetworkConnection(host, port, timeout)
  return success && open
}

function connect(host: string, port: number, timeout: number) {
  return new Promise<{ open: boolean; reason?: string }>((resolve) => {
    const end = (open: boolean, reason?: string) => {
      clearTimeout(timer)
      socket?.destroy()
      resolve({ open, reason })
    }
    let socket: net.Socket | undefined
    // The name's lookup counts too, which a limit of the socket would leave out.
    const timer = setTimeout(end, timeout, false, 'timeout')
    const fail = (error: NodeJS.ErrnoException) => end(false, error.code ?? error.message)
    try {
      socket = net.connect({ host, port }, () => end(true))
      socket.on('error', fail)
    } catch (error) {
      fail(error as Error)
    }
  })
}
