// Leads the program's TCP connections to printers to this machine, and lets no other leave it.
const net = require('node:net')
const { connectTo } = require('./network.cjs')
const { look } = require('./spooler.cjs')

/** After so long Windows gives up a connection that gets no answer. */
const GIVES_UP_MS = 21_000

// Connections fail in real time, also where a test has taken over the clock.
const { setImmediate } = globalThis

const isThisMachine = (host) => /^(localhost|127\.[\d.]+|::1|::ffff:127\.[\d.]+)$/i.test(host)

const errors = {
  refused: 'ECONNREFUSED',
  silent: 'ETIMEDOUT',
  'no route': 'EHOSTUNREACH',
  'no network': 'ENETUNREACH',
}

function connectionError(outcome, host, port) {
  if (outcome === 'unknown name') {
    const error = new Error(`getaddrinfo ENOTFOUND ${host}`)
    return Object.assign(error, { code: 'ENOTFOUND', syscall: 'getaddrinfo', hostname: host })
  }
  const code = errors[outcome]
  const error = new Error(`connect ${code} ${host}:${port}`)
  return Object.assign(error, { code, syscall: 'connect', address: host, port })
}

/** Stands for every open port of every printer: it takes what it is sent. */
let device
function devicePort() {
  device ??= new Promise((resolve) => {
    const server = net.createServer((socket) =>
      socket
        .on('error', () => {})
        .resume()
        .unref(),
    )
    server.listen(0, '127.0.0.1', () => resolve(server.address().port)).unref()
  })
  return device
}

function leadConnections() {
  const { connect } = net.Socket.prototype
  net.Socket.prototype.connect = function (...args) {
    const [options, listener] = Array.isArray(args[0]) ? args[0] : net._normalizeArgs(args)
    const { host = 'localhost', port, path } = options
    if (path || isThisMachine(host)) return connect.apply(this, args)

    this.connecting = true
    if (listener) this.once('connect', listener)
    const outcome = connectTo(look(), host, Number(port))
    const fail = () => this.destroy(connectionError(outcome, host, port))
    if (outcome === 'open') {
      devicePort().then((free) => {
        if (!this.destroyed) connect.call(this, { ...options, host: '127.0.0.1', port: free })
      })
    } else if (outcome !== 'silent') {
      setImmediate(fail)
    } else {
      const timer = setTimeout(fail, GIVES_UP_MS)
      this.once('close', () => clearTimeout(timer))
    }
    return this
  }
}

module.exports = { leadConnections }
