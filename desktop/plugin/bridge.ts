// The way from the agent server to the desktop's main process, which runs browser commands and renews tokens.

import { isRecord, type JsonRecord } from "#common/json.ts"
import { messageText } from "#common/native/message-text.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"

export interface Bridge {
  /** Throws the main process's error message. */
  post(path: string, body: object, signal?: AbortSignal): Promise<JsonRecord>
}

/** Reads the bridge's address and token, and removes them from the environment, where other code could read them. */
export function takeBridge(environment = process.env): Bridge | undefined {
  const { QUORVEL_BROWSER_URL: address, QUORVEL_BROWSER_TOKEN: token } = environment
  delete environment["QUORVEL_BROWSER_URL"]
  delete environment["QUORVEL_BROWSER_TOKEN"]
  if (!address || !token) return undefined
  return {
    async post(path, body, signal) {
      const response = await fetch(address + path, {
        method: "POST",
        headers: { authorization: `Bearer ${token}`, "content-type": "application/json" },
        body: JSON.stringify(body),
        signal: signal ?? null
      })
      const answer: unknown = await response.json()
      if (!isRecord(answer)) throw new Error("桌面应用没有给出有效的回答")
      if (!response.ok) throw new Error(String(answer["error"]))
      return answer
    }
  }
}

/** Renews a token that a service has refused. Returns whether the user is still signed in. */
export async function renewToken(bridge: Bridge, token: string) {
  const { isSignedIn } = await bridge.post("/renew-token", { token }).catch((cause: unknown) => {
    throw new QuorvelError("network", messageText("cloud.unreachable"), { cause })
  })
  return isSignedIn === true
}
