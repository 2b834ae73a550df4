import { usePlatform } from "#renderer/platform/platform.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"

/** Stores the version that the user has last used. */
export function rememberSeenVersion() {
  const { version } = usePlatform()
  const [seen, update, ready] = persisted<{ version?: string }>("highlights.v1", {})
  void ready.promise.then(() => version && seen.version !== version && update((draft) => (draft.version = version)))
}
