// Replaces the tab with an error and a retry button if a project, a file or the editor can't be opened.

import {
  createContext,
  createEffect,
  createMemo,
  createSignal,
  ErrorBoundary,
  on,
  onMount,
  type ParentProps,
  Show,
  useContext
} from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import type { LatexTabProps } from "#renderer/latex/source/props.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import "./recovery.css"

type RecoveryProps = Pick<LatexTabProps, "active" | "bridge" | "onWorkspaceState" | "onBackHome">

const MAX_STACK_LINES = 12

const ShowFailure = createContext<(error: unknown) => void>()

/** The project was deleted or is in the trash. */
export class MissingProjectError extends Error {}

/** A retry creates the children again. */
export function LatexRecovery(props: ParentProps<RecoveryProps>) {
  const [failure, setFailure] = createSignal<{ error: unknown }>()
  // By the time the user returns to the tab, the project may have been restored.
  const isActive = createMemo(() => props.active)
  createEffect(
    on(isActive, (isActive) => isActive && failure()?.error instanceof MissingProjectError && setFailure(undefined))
  )
  return (
    <ErrorBoundary
      fallback={(error, reset) => {
        logOpenFailure("render", error)
        setFailure(undefined)
        return <LatexFailure {...props} retry={reset} />
      }}
    >
      <Show
        when={!failure()}
        fallback={<LatexFailure {...props} error={failure()?.error} retry={() => setFailure(undefined)} />}
      >
        <ShowFailure.Provider value={(error) => setFailure({ error })}>{props.children}</ShowFailure.Provider>
      </Show>
    </ErrorBoundary>
  )
}

/** Wraps operations so that their errors appear in the enclosing `LatexRecovery`, unless they are obsolete by then. */
export function useLatexRecovery() {
  const showFailure = useContext(ShowFailure)
  const isAlive = createFreshness().capture()
  return <Values extends unknown[], Result>(
    stage: string,
    operation: (...values: Values) => Promise<Result>,
    isCurrent: (...values: NoInfer<Values>) => boolean = () => true
  ) =>
    async (...values: Values) => {
      console.debug("[latex] opening", stage)
      try {
        return await operation(...values)
      } catch (error) {
        if (!isAlive() || !isCurrent(...values)) return undefined
        if (!(error instanceof MissingProjectError)) logOpenFailure(stage, error)
        showFailure?.(error)
        return undefined
      }
    }
}

/** Omits the error message and the queries of URLs, because they can contain the user's text or a token. */
export function latexErrorDetails(stage: string, error: unknown) {
  const { name = "", stack = "" } = error instanceof Error ? error : {}
  const frames = stack.split("\n").filter((line) => /^\s*at /.test(line))
  return {
    stage,
    name: /^[\w.]+$/.test(name) ? name : "Error",
    stack: frames
      .slice(0, MAX_STACK_LINES)
      .join("\n")
      .replace(/[?#][^\s)]*/g, "")
  }
}

const logOpenFailure = (stage: string, error: unknown) =>
  console.error("[latex] open failed", latexErrorDetails(stage, error))

function LatexFailure(props: RecoveryProps & { error?: unknown; retry: () => void }) {
  const { t } = useLanguage()
  onMount(() => {
    if (props.active) props.bridge.projectManager?.hide().catch(logFailure("hide the project manager"))
    props.onWorkspaceState({ loading: false, failed: true })
  })
  return (
    <div data-component="latex-open-failure" role="alert">
      <Icon name="circle-alert" size="large" />
      {t(props.error instanceof MissingProjectError ? "quorvel.latex.projectMissing" : "quorvel.workspace.failed")}
      <div data-slot="actions">
        <Button size="small" variant="outline" onClick={() => props.retry()}>
          {t("quorvel.workspace.refresh")}
        </Button>
        <Show when={props.onBackHome}>
          <Button size="small" variant="ghost" onClick={() => props.onBackHome?.()}>
            {t("quorvel.latex.backHome")}
          </Button>
        </Show>
      </div>
    </div>
  )
}
