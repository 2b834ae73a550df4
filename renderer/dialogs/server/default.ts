import { createSignal } from "solid-js"
import { useRequestFailure } from "#renderer/dialogs/failure.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import type { ServerKey } from "#renderer/sync/server/connection.ts"

/** Reads and sets the server that the application starts with. */
export function useDefaultServer() {
  const platform = usePlatform()
  const report = useRequestFailure()
  const [defaultKey, setDefaultKey] = createSignal<ServerKey | null>(null)
  const initialRead = platform.getDefaultServer().then(setDefaultKey, report)

  /** Never rejects: a failure is shown, and the old key stays. */
  async function setDefault(key: ServerKey | null) {
    await initialRead
    await platform.setDefaultServer(key).then(() => setDefaultKey(key), report)
  }

  return { defaultKey, setDefault }
}
