import { type Accessor, createEffect, createMemo, createSignal, onCleanup } from "solid-js"
import { sleep } from "#common/client/event-stream.ts"
import { completeAddress } from "#renderer/dialogs/server/entry.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { checkServerHealth } from "#renderer/sync/server/health.ts"
import type { Fetch } from "#renderer/sync/server/request.ts"

const TYPING_PAUSE_MS = 300
const TIMEOUT_MS = 5000

/**
 * Whether a server answers at the address being typed; nothing while that is unknown. It knows no credentials, since
 * "firm.co" is passed on the way to "firm.com".
 */
export function useServerPreview(typed: Accessor<string>) {
  const { fetch } = usePlatform()
  const address = createMemo(() => completeAddress(typed()))
  const [status, setStatus] = createSignal<boolean>()

  async function preview(url: string, signal: AbortSignal) {
    await sleep(TYPING_PAUSE_MS, signal)
    if (signal.aborted) return
    const answered = await answers(url, fetch)
    if (!signal.aborted) setStatus(answered)
  }

  createEffect(() => {
    const [url, typing] = [address(), new AbortController()]
    onCleanup(() => typing.abort())
    setStatus(undefined)
    if (url) void preview(url, typing.signal)
  })
  return status
}

/** A server that asks for a password is there. */
async function answers(url: string, fetch: Fetch) {
  let wantsPassword = false
  const anonymous: Fetch = async (request) => {
    // "omit" also keeps the browser from asking for the password in a dialog of its own.
    const response = await fetch(new Request(request, { credentials: "omit" }))
    wantsPassword ||= response.status === 401
    return response
  }
  const { healthy } = await checkServerHealth({ url }, anonymous, TIMEOUT_MS)
  return healthy || wantsPassword
}
