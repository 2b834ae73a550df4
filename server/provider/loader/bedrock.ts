// Amazon Bedrock: requests are signed with AWS credentials, and many models need a region prefix in their id.

import { credentialByType, firstText, type Loader } from "#server/provider/loader/loader.ts"
import { isServedBy } from "#server/provider/package.ts"
import { selectBedrockMantleLanguageModel } from "#server/provider/sdk/sdk.ts"

export const bedrock: Loader = ({ options, credential, environment }) => {
  const region = firstText(options["region"], environment["AWS_REGION"]) ?? "us-east-1"
  const profile = firstText(options["profile"], environment["AWS_PROFILE"])
  const apiKey = firstText(
    options["apiKey"],
    environment["AWS_BEARER_TOKEN_BEDROCK"],
    credentialByType(credential).api?.key
  )
  if ((apiKey ?? profile ?? firstText(...accountVariables.map((name) => environment[name]))) === undefined) {
    return { autoload: false }
  }
  return {
    autoload: true,
    options: {
      region,
      baseURL: firstText(options["endpoint"], options["baseURL"]),
      ...(apiKey === undefined ? { credentialProvider: credentialChain(profile) } : { apiKey })
    },
    vars: { AWS_REGION: region },
    getModel: (sdk, id, options, model) =>
      isServedBy(model, "mantle")
        ? selectBedrockMantleLanguageModel(sdk, id, options, model)
        : sdk.languageModel(inferenceProfile(id, firstText(options["region"]) ?? region))
  }
}

const accountVariables = [
  "AWS_ACCESS_KEY_ID",
  "AWS_WEB_IDENTITY_TOKEN_FILE",
  "AWS_CONTAINER_CREDENTIALS_RELATIVE_URI",
  "AWS_CONTAINER_CREDENTIALS_FULL_URI"
]

/** Shared by all requests, because it caches the credentials until they expire. */
function credentialChain(profile: string | undefined) {
  const loadChain = async () =>
    (await import("@aws-sdk/credential-provider-node")).defaultProvider(profile === undefined ? {} : { profile })
  let chain: ReturnType<typeof loadChain> | undefined
  return async () => (await (chain ??= loadChain()))()
}

/** The first matching row determines the prefix. */
const prefixes: readonly (readonly [prefix: string, regions: RegExp, models: RegExp])[] = [
  ["us.", /^us-(?!gov)/, /nova-(micro|lite|pro|premier|2)|claude|deepseek\.r1/],
  ["eu.", /^eu-(west-[123]|north-1|central-1|south-[12])/, /claude|nova-(lite|micro)|llama3|pixtral/],
  ["au.", /^ap-southeast-[24]$/, /anthropic\.claude-(sonnet-4-5|haiku)/],
  ["jp.", /^ap-northeast-1$/, /claude|nova-(lite|micro|pro)/],
  ["apac.", /^ap-/, /claude|nova-(lite|micro|pro)/]
]

export function inferenceProfile(id: string, region: string) {
  if (/^(arn:|(global|us|eu|jp|apac|au)\.)/.test(id)) return id
  const [prefix = ""] = prefixes.find(([, regions, models]) => regions.test(region) && models.test(id)) ?? []
  return prefix + id
}
