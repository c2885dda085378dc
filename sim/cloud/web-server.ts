/*
 * Runs the HTTP server of the simulated cloud on the local machine and hands each request or
 * upgrade to the given handlers, whose rejections end just the connection concerned. It keeps the
 * set of open sockets so that closing does not wait for clients, and it turns a raw request into
 * an entry for the record.
 */
import http, { type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'

/** A call as it arrived, with its answer's status once that is given. */
export interface RequestEntry {
  at: string
  method: string
  path: string
  query: Record<string, string>
  body: Record<string, unknown>
  headers: http.IncomingHttpHeaders
  status?: number
}

interface Handlers {
  serve: (request: IncomingMessage, response: ServerResponse) => Promise<void>
  upgrade: (request: IncomingMessage, socket: Socket, head: Buffer) => Promise<void>
}

/** Opens the port. Closing it also drops the connections that a fault left hanging. */
export async function openPort(port: number, { serve, upgrade }: Handlers) {
  const sockets = new Set<Socket>()
  const server = http.createServer((request, response) => {
    serve(request, response).catch((error) => response.destroy(error))
  })
  server.on('connection', (socket) => {
    sockets.add(socket)
    socket.on('close', () => sockets.delete(socket))
  })
  server.on('upgrade', (request, socket: Socket, head) => {
    upgrade(request, socket, head).catch((error) => socket.destroy(error))
  })
  await new Promise<void>((listening, failed) => {
    server.once('error', failed)
    // With port 0 the system picks a free one, which is why the port returned below is read from
    // the server.
    server.listen(port, '127.0.0.1', listening)
  })
  return {
    port: (server.address() as AddressInfo).port,
    close() {
      const closed = new Promise<void>((done) => server.close(() => done()))
      // The server's close waits for open connections, upgraded ones too, so they are destroyed
      // after it has stopped accepting.
      for (const socket of sockets) socket.destroy()
      return closed
    },
  }
}

export function requestEntry(request: IncomingMessage, body: RequestEntry['body']): RequestEntry {
  // "/a?x=1&x=2" gives the path "/a" and the query { x: '2' }: the last of equal names wins.
  const [path = '/', query = ''] = (request.url ?? '/').split('?', 2)
  return {
    at: new Date().toISOString(),
    method: request.method ?? 'GET',
    path,
    query: Object.fromEntries(new URLSearchParams(query)),
    body,
    headers: request.headers,
  }
}
