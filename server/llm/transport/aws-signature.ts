// Signs requests to AWS (Signature Version 4).

import { Effect } from "effect"
import { invalidRequest } from "#server/llm/error.ts"
import { Auth, MissingCredentialError } from "#server/llm/transport/auth.ts"

export interface AwsCredentials {
  readonly accessKeyId: string
  readonly secretAccessKey: string
  /** Only for temporary credentials. */
  readonly sessionToken?: string
}

export const awsSignature = (credentials: AwsCredentials | undefined, region: string): Auth =>
  Auth.auth(
    Effect.fnUntraced(function* (call) {
      if (credentials === undefined) {
        return yield* new MissingCredentialError({ message: "Amazon Bedrock needs an API key or AWS credentials" })
      }
      const { AwsV4Signer } = yield* Effect.promise(() => import("aws4fetch"))
      const request = { ...credentials, ...call, method: "POST", service: "bedrock", region }
      const { headers } = yield* Effect.tryPromise({
        try: async () => new AwsV4Signer(request).sign(),
        // The original error would contain the header's value, which can be the session token.
        catch: () => invalidRequest("The AWS credentials or one of the headers hold characters that cannot be sent")
      })
      return { ...Object.fromEntries(headers), ...call.headers }
    })
  )
