// The desktop's plugin for the agent server. It adds the product's tools and the models of the gateway.

import { QuorvelClient } from "#desktop/cloud/client.ts"
import { withLocalServices } from "#desktop/cloud/local-name.ts"
import { settings } from "#desktop/cloud/settings.ts"
import { renewToken, takeBridge } from "#desktop/plugin/bridge.ts"
import { showTypedCommand } from "#desktop/plugin/command.ts"
import { gatewayProvider, type ProviderEntry } from "#desktop/plugin/provider/provider.ts"
import type { Project } from "#desktop/plugin/provider/reopen.ts"
import { reportDecisions } from "#desktop/plugin/tool/latex/decisions.ts"
import { followRevert, withdrawReverted } from "#desktop/plugin/tool/latex/revert.ts"
import { serverTools } from "#desktop/plugin/tool/run.ts"
import { toolsFor } from "#desktop/plugin/tool/table.ts"

interface Config {
  mcp?: Record<string, unknown>
  provider?: Record<string, ProviderEntry>
}

const bridge = takeBridge()
// Always managed: only the main process renews tokens, because a refresh token can be used only once.
const client = new QuorvelClient({
  ...settings(),
  managed: true,
  fetch: withLocalServices(fetch),
  renewRefusedToken: bridge && ((token) => renewToken(bridge, token))
})
const { gateway } = client.config
const provider = gateway ? gatewayProvider(client, gateway) : undefined
const tool = serverTools(client, toolsFor(client, bridge))

export default {
  id: "quorvel",
  server: (project: Project) => ({
    config: (config: Config) => configure(config, project),
    tool,
    "chat.message": (_: unknown, prompt: Parameters<typeof reportDecisions>[2]) =>
      Promise.all([
        withdrawReverted(client, prompt.message.sessionID),
        reportDecisions(client, project.client, prompt)
      ]),
    "session.revert": followRevert.bind(undefined, client),
    "command.execute.before": showTypedCommand
  })
}

async function configure(config: Config, project: Project) {
  addComputerUse(config)
  const quorvel = await provider?.(project)
  if (quorvel) config.provider = { ...config.provider, quorvel }
}

function addComputerUse(config: Config) {
  const program = process.env["QUORVEL_COMPUTER_USE_PATH"]
  if (!program) return
  const entry = { type: "local", command: [program, "mcp"], enabled: true }
  // An entry in the user's settings overrides this one, for example to disable it.
  config.mcp = { "open-computer-use": entry, ...config.mcp }
}
