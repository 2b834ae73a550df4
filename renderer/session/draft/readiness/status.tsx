/*
 * Renders the readiness state of a draft: a progress line while a prompt waits, and a failure line
 * whose retry runs the same preparation again. It keeps no record of the preparation itself, so
 * what it shows follows from `phase`, `waiting`, `error` and `cause`.
 */
import { Show } from "solid-js"
import { createDelayedPending, LoadingStatus } from "#renderer/kit/display/loader.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { PreparationFailure } from "#renderer/session/draft/readiness/preparation.ts"
import type { NewSessionReadiness } from "#renderer/session/draft/readiness/readiness.ts"
import { FailureLine } from "#renderer/session/page/failure.tsx"
import { formatServerError } from "#renderer/sync/server/error.ts"

/** Shows an error at once, and progress only while a prompt is waiting. */
export function NewSessionReadinessStatus(props: { readiness: NewSessionReadiness }) {
  const { t } = useLanguage()
  const state = () => props.readiness.state
  // An error ends the pending condition even while `waiting` is still true, so progress gives way
  // to the failure line.
  const isWaiting = createDelayedPending(() => state().waiting && state().phase !== "idle" && !state().error)

  // A stored `cause` takes precedence, because its text says what to correct. Otherwise `timeout`
  // gives `quorvel.sessions.error.timeout`.
  const describe = (code: PreparationFailure) =>
    state().cause ? formatServerError(state().cause, t) : t(`quorvel.sessions.error.${code}`)

  return (
    <>
      <Show when={isWaiting()}>
        <LoadingStatus>
          {t(state().phase === "connecting" ? "quorvel.sessions.connecting" : "quorvel.sessions.preparing")}
        </LoadingStatus>
      </Show>
      <Show when={state().error}>
        {(code) => <FailureLine onRetry={props.readiness.retry}>{describe(code())}</FailureLine>}
      </Show>
    </>
  )
}
