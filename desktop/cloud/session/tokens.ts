// Sign-in and token renewal for a client that the desktop doesn't manage.

import { optionalText, recordOf, textOf } from "#common/json.ts"
import { body, send } from "#desktop/cloud/request/send.ts"
import { type CloudSession, locked, save } from "#desktop/cloud/session/saved.ts"
import { type Cloud, tokenURL } from "#desktop/cloud/settings.ts"

export async function login(cloud: Cloud, name: string, password: string) {
  const account = name.trim()
  if (!account || !password) throw new Error("账号和密码不能为空")
  return locked(cloud, async () => {
    const answer = await post(cloud, `${cloud.backend}/api/auth/sso/login-password`, { account, password })
    const access = optionalText(answer["access_token"])
    const userID = optionalText(answer["user_id"])
    if (!access || !userID) throw new Error("Quorvel未返回有效登录会话")
    const refresh = textOf(answer["refresh_token"])
    await save(cloud, { backend: cloud.backend, account, userID, access, refresh })
    cloud.lastActive = 0
    return { account, userID }
  })
}

/**
 * Renews the tokens. The caller must hold the lock. There is no signal, because the old refresh token is used up and
 * the new pair must be saved.
 */
export async function renewTokens(cloud: Cloud, session: CloudSession): Promise<CloudSession> {
  const { authURL, publicKey } = cloud.config
  if (!authURL || !publicKey) throw new Error("登录已过期，请重新登录或配置 RZ_AUTH_URL 和 RZ_AUTH_PUBLIC_KEY")
  const answer = await post(cloud, tokenURL(authURL), { refresh_token: session.refresh }, { apikey: publicKey })
  const access = optionalText(answer["access_token"])
  const refresh = optionalText(answer["refresh_token"])
  if (!access || !refresh) throw new Error("Quorvel续期未返回有效凭证，请重新登录")
  const renewed = { ...session, access, refresh }
  await save(cloud, renewed)
  return renewed
}

async function post(cloud: Cloud, url: string, payload: object, extraHeaders: Record<string, string> = {}) {
  const headers = { ...extraHeaders, "Content-Type": "application/json" }
  return recordOf(await body(await send(cloud, url, { method: "POST", headers, body: JSON.stringify(payload) })))
}
