// Makes the project a repository whose first commit holds its files, so that later changes can be compared with them.

import { createSignal } from "solid-js"
import type { NewRepositoryObstacle } from "#common/git/new-repository.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSDK } from "#renderer/sync/sdk.ts"
import { formatServerError, serverErrorBody } from "#renderer/sync/server/error.ts"

/**
 * Holds the request state for one offer to create the repository. `failure` turns the stored error
 * into text on each read, so the text follows the current language.
 */
export function createFirstVersion() {
  const sdk = useSDK()
  const { t } = useLanguage()
  const [pending, setPending] = createSignal(false)
  const [error, setError] = createSignal<unknown>()

  // Clears the last error first, so a retry does not show the old failure while it runs. Errors
  // are caught here and kept for `failure`, so callers need not handle a rejection.
  async function save() {
    setPending(true)
    setError(undefined)
    try {
      await sdk().client.project.initGit({ message: t("session.review.firstVersion.message") })
    } catch (error) {
      console.warn("[session-review] failed to create a repository", error)
      // Wrapped in a function because a Solid setter would call a bare function value as an
      // updater.
      setError(() => error)
    } finally {
      setPending(false)
    }
  }

  function failure() {
    if (!error()) return undefined
    const obstacle = obstacleOf(error())
    return obstacle ? t(`session.review.firstVersion.${obstacle}`) : formatServerError(error(), t)
  }

  return { pending, failure, save }
}

/**
 * Only a body with this name is taken to carry a `reason`. The cast is not checked at run time.
 */
function obstacleOf(error: unknown) {
  const body = serverErrorBody(error)
  return body?.name === "NewRepositoryError" ? (body.data as { reason: NewRepositoryObstacle }).reason : undefined
}
