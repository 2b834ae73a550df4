// Amazon Bedrock: models of several vendors through the Converse API.

import { createFacade, type FacadeSettings, patchOf } from "#server/llm/facade/settings.ts"
import { bedrockConverse } from "#server/llm/protocol/bedrock-converse.ts"
import { Route } from "#server/llm/route.ts"
import { Auth } from "#server/llm/transport/auth.ts"
import { type AwsCredentials, awsSignature } from "#server/llm/transport/aws-signature.ts"
import { eventStream } from "#server/llm/transport/event-stream.ts"

interface Settings extends FacadeSettings {
  readonly region?: string | undefined
  /** Used in place of an API key. */
  readonly credentials?: (AwsCredentials & { readonly region?: string }) | undefined
}

export const amazonBedrock = createFacade("amazon-bedrock", ({ credentials, region: named, ...settings }: Settings) => {
  const region = named ?? credentials?.region ?? "us-east-1"
  const route = Route.make({
    id: "bedrock-converse",
    protocol: bedrockConverse,
    endpoint: { baseURL: `https://bedrock-runtime.${region}.amazonaws.com` },
    auth: awsSignature(credentials, region),
    framing: eventStream
  }).with(patchOf(settings, Auth.bearer))
  return { model: (id: string) => route.model({ id }) }
})
