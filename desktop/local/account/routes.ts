import { userInfo } from "node:os"
import * as z from "zod/mini"
import { shanghaiDate } from "#common/shanghai-date.ts"
import type { Tokens } from "#desktop/local/account/tokens.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import { publicRoute, route } from "#desktop/local/http/route.ts"

const Refresh = z.object({ refresh_token: z.string() })
const Activity = z.object({ observed_at: z.iso.datetime() })

export const accountRoutes = ({ tokens }: { tokens: Tokens }) => [
  publicRoute("POST", "/auth/v1/token", async ({ query, json }) => {
    if (query.get("grant_type") !== "refresh_token") throw new HttpError("invalid", "Unsupported grant type")
    const session = tokens.refresh((await json(Refresh)).refresh_token)
    if (!session) throw new HttpError("invalid_grant", "Invalid refresh token")
    return session
  }),
  route("GET", "/rest/v1/profiles", () => [{ name: systemUserName() }]),
  // Nothing is kept: there is nobody to tell.
  route("POST", "/desktop/activity", async ({ json }) => ({
    activity_date: shanghaiDate(Date.parse((await json(Activity)).observed_at))
  }))
]

function systemUserName() {
  try {
    return userInfo().username
  } catch (error) {
    // As in a container that runs under a bare number.
    console.warn(`The system has no name for this user: ${String(error)}`)
    return ""
  }
}
