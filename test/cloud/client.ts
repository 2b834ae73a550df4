// The real client of the cloud. Its auth directory is removed after the test.

import { join } from "node:path"
import { QuorvelClient } from "#desktop/cloud/client.ts"
import type { Cloud } from "#test/cloud/cloud.ts"
import { scratchFolder } from "#test/scratch.ts"

type Config = Partial<QuorvelClient["config"]>

/**
 * `config` is spread last, so a test can override any default, including the scratch directory.
 */
export const newClient = (config: Config = {}) =>
  new QuorvelClient({ backend: "https://b.test", managed: true, directory: join(scratchFolder(), "auth"), ...config })

/**
 * Points both the backend and the sign-in address at the scripted cloud, then adopts a session
 * that this cloud has just issued, so its tokens are accepted there.
 */
export async function signedInClient(cloud: Cloud, config: Config = {}) {
  const client = newClient({ backend: cloud.url, authURL: cloud.url, publicKey: "public-key", ...config })
  await client.adopt(signIn(cloud))
  return client
}

/**
 * Renames the fields of a cloud session to those that `adopt` takes. The account is the email
 * address.
 */
export function signIn(cloud: Cloud, options: Parameters<Cloud["session"]>[0] = {}) {
  const { user, access_token, refresh_token } = cloud.session(options)
  return { account: user.email, userID: user.id, access: access_token, refresh: refresh_token }
}
