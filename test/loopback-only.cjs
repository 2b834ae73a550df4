// Loaded into every Node process of the tests: whatever a test names by mistake, nothing beyond this computer is asked.

const { isIP, Socket } = require("node:net")

const { connect } = Socket.prototype

Socket.prototype.connect = function (...args) {
  const [first, second] = args.flat()
  const { host, path, lookup } = typeof first === "object" ? first : { host: second }
  // A client with a look-up of its own may keep a name for its proxy's address.
  const isOpen = typeof host !== "string" || path || (lookup && !isIP(host))
  if (isOpen || /^(localhost|127\.[\d.]+|::1)?$/.test(host)) return connect.apply(this, args)

  this.connecting = true
  const refusal = Object.assign(new Error(`Tests stay on this computer, and ${host} is another`), { code: "ENOTFOUND" })
  // Not sooner than a network could say so: the request may still be held back.
  setImmediate(() => this.destroy(refusal))
  return this
}
