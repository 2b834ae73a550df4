// When the sign-in is looked at without anybody asking: every minute, after sleep, and when its cookies change.

import { write } from "#desktop/shell/log/log.ts"
import type { SignInSync } from "#desktop/workbench/sign-in/sync.ts"

interface WatchInput {
  sync: Pick<SignInSync, "ensure" | "followCookies">
  /** The user is signing in or out. */
  isBusy: () => boolean
}

const CHECK_INTERVAL_MS = 60_000
/** A session is written as several cookies, one after the other. */
const COOKIE_DEBOUNCE_MS = 500

export function watchSignIn({ sync, isBusy }: WatchInput) {
  const inBackground = (work: () => Promise<unknown>) => () => {
    if (!isBusy()) work().catch((error: unknown) => write("auth", "sign-in not confirmed", { error }, "warn"))
  }
  const check = inBackground(sync.ensure)
  const interval = setInterval(check, CHECK_INTERVAL_MS).unref()
  let debounce: NodeJS.Timeout | undefined

  return {
    check,
    cookiesChanged() {
      clearTimeout(debounce)
      debounce = setTimeout(inBackground(sync.followCookies), COOKIE_DEBOUNCE_MS)
    },
    stop() {
      clearInterval(interval)
      clearTimeout(debounce)
    }
  }
}
