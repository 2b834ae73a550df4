// Chooses a better client for models that are configured with the general one.

import { CLAUDE_HOST } from "#common/provider/provider-address.ts"
import { Package } from "#server/provider/package.ts"

const ownClients = [
  // Claude caches only what is marked, and the general client can't mark anything.
  { host: CLAUDE_HOST, models: /./, npm: Package.anthropic.npm },
  // Gemini stops after its first tool unless it gets its signed thoughts back. Other vendors' models keep the general
  // client: this one drops thoughts that were stored without a signature, and DeepSeek refuses conversations without them.
  { host: "openrouter.ai", models: /\b(anthropic|google)\//, npm: Package.openrouter.npm }
]

export function clientFor(npm: string | undefined, address: unknown, modelID: string): string {
  if (npm !== undefined && npm !== Package.compatible.npm) return npm
  const host = URL.parse(`${address}`)?.hostname
  const ownClient = ownClients.find((client) => client.host === host && client.models.test(modelID))
  return ownClient?.npm ?? Package.compatible.npm
}
