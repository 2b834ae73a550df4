import { azure } from "#server/provider/loader/azure.ts"
import { bedrock } from "#server/provider/loader/bedrock.ts"
import { aiGateway, workersAI } from "#server/provider/loader/cloudflare.ts"
import { gitlab } from "#server/provider/loader/gitlab.ts"
import type { Loader } from "#server/provider/loader/loader.ts"
import { snowflake } from "#server/provider/loader/snowflake.ts"
import { vertex } from "#server/provider/loader/vertex.ts"
import { chatOrResponses } from "#server/provider/sdk/sdk.ts"

/** Keys are provider ids. */
export const loaders: Readonly<Record<string, Loader>> = {
  "amazon-bedrock": bedrock,
  azure,
  "cloudflare-ai-gateway": aiGateway,
  "cloudflare-workers-ai": workersAI,
  "github-copilot": () => ({ autoload: false, getModel: chatOrResponses }),
  gitlab,
  "google-vertex": vertex,
  "google-vertex-anthropic": vertex,
  "snowflake-cortex": snowflake
}
