// The desktop's plugin for the agent server.

export default { id: "quorvel", server: () => ({ config: addComputerUse }) }

function addComputerUse(config: { mcp?: Record<string, unknown> }) {
  const program = process.env["QUORVEL_COMPUTER_USE_PATH"]
  if (!program) return
  const entry = { type: "local", command: [program, "mcp"], enabled: true }
  // An entry of the user's own, such as one that switches it off, goes first.
  config.mcp = { "open-computer-use": entry, ...config.mcp }
}
