// The models of many makers, served by Amazon Bedrock.

import { accessOf, type FacadeSettings } from "#server/llm/facade/settings.ts"
import { type Model } from "#server/llm/model.ts"
import { bedrockConverse } from "#server/llm/protocol/bedrock-converse.ts"
import { bearer } from "#server/llm/transport/auth.ts"
import { type AwsCredentials, awsSignature } from "#server/llm/transport/aws-signature.ts"

interface Settings extends FacadeSettings {
  readonly region?: string
  /** In place of an API key. */
  readonly credentials?: AwsCredentials & { readonly region?: string }
}

export const amazonBedrock = (id: string, { credentials, ...settings }: Settings): Model => {
  const region = settings.region ?? credentials?.region ?? "us-east-1"
  return {
    id,
    provider: "amazon-bedrock",
    baseURL: settings.baseURL ?? `https://bedrock-runtime.${region}.amazonaws.com`,
    protocol: bedrockConverse,
    ...(credentials && { auth: awsSignature(credentials, region) }),
    ...accessOf(settings, bearer)
  }
}
