// Chooses the client of configured models whose provider has the general one, which every service accepts.

import { CLAUDE_HOST } from "#common/provider/provider-address.ts"
import { Package } from "#server/provider/package.ts"

/** Services whose own protocol does more than Chat Completions. */
const ownClients = [
  // Otherwise the whole conversation is paid in full at each step.
  { host: CLAUDE_HOST, models: /./, npm: Package.anthropic.npm },
  // These models need their signed thoughts back: without them, Gemini stops after its first tool. Claude also needs
  // cache marks. Thoughts of other models, stored before they were signed, would be dropped, which DeepSeek refuses.
  { host: "openrouter.ai", models: /^~?(anthropic|google)\//, npm: Package.openrouter.npm }
]

export function clientFor(npm: string = Package.compatible.npm, address: unknown, modelID: string) {
  const host = URL.parse(`${address}`)?.hostname
  const ownClient = ownClients.find((client) => client.host === host && client.models.test(modelID))
  return npm === Package.compatible.npm && ownClient !== undefined ? ownClient.npm : npm
}
