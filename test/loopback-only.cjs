// Loaded into every Node process of the tests: refuses all connections to other computers.

const { isIP, Socket } = require("node:net")

const { connect } = Socket.prototype

Socket.prototype.connect = function (...args) {
  const [first, second] = args.flat()
  const { host, path, lookup } = typeof first === "object" ? first : { host: second }
  // An HTTP client with a `lookup` of its own may connect to its proxy's address while `host` still is the target's
  // name.
  const isOpen = typeof host !== "string" || path || (lookup && !isIP(host))
  if (isOpen || /^(localhost|127\.[\d.]+|::1)?$/.test(host)) return connect.apply(this, args)

  this.connecting = true
  const refusal = Object.assign(new Error(`Tests stay on this computer, and ${host} is another`), { code: "ENOTFOUND" })
  // Fails asynchronously, as a real connection would: the client may not have handed over its request yet.
  setImmediate(() => this.destroy(refusal))
  return this
}
