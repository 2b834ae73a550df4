// Chooses a better client for models that are configured with the general one.

import { Record } from "effect"
import { CLAUDE_HOST } from "#common/provider/provider-address.ts"
import type { ConfigInfo } from "#common/records/config/config.ts"
import { Package } from "#server/provider/package.ts"

const ownClients = [
  // Claude caches only what is marked, and its OpenAI-compatible interface ignores all marks.
  { host: CLAUDE_HOST, models: /./, npm: Package.anthropic.npm },
  // Gemini stops after its first tool unless it gets its signed thoughts back. Other vendors' models keep the general
  // client: this one drops thoughts that were stored without a signature, and DeepSeek refuses conversations without them.
  { host: "openrouter.ai", models: /^~?(anthropic|google)\//, npm: Package.openrouter.npm }
]

type Models = NonNullable<NonNullable<ConfigInfo["provider"]>[string]["models"]>

/** `npm` is the client of the provider. One that the user has named for a model stays. */
export function withOwnClients(models: Models, npm: string | undefined, address: unknown): Models {
  const host = URL.parse(`${address}`)?.hostname
  const clients = ownClients.filter((client) => client.host === host)
  if (clients.length === 0 || (npm !== undefined && npm !== Package.compatible.npm)) return models
  return Record.map(models, (model, id) => {
    const client = clients.find((one) => one.models.test(model.id ?? id))
    return client === undefined ? model : { ...model, provider: { npm: client.npm, ...model.provider } }
  })
}
