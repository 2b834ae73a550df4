// Shows the user why an action on the project's files has failed.

import type { DesktopResult } from "#common/bridge/result.ts"
import type { TabContext } from "#renderer/latex/source/source-context.ts"
import type texts from "#renderer/latex/source/texts/en.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"

type Name<Key> = Key extends `quorvel.latex.${infer Rest}` ? Rest : never

export function createErrorReports({ setState, isCurrent, t }: TabContext) {
  function refuse(reason: Name<keyof typeof texts>) {
    if (isCurrent()) setState({ error: t(`quorvel.latex.${reason}`) })
    return false
  }

  /** Wraps an action so that errors are logged and shown, in place of an earlier one. */
  const withErrorReport =
    <Values extends unknown[]>(attempt: string, action: (...values: Values) => Promise<unknown>) =>
    async (...values: Values) => {
      if (isCurrent()) setState({ error: "" })
      try {
        await action(...values)
      } catch (error) {
        logFailure(attempt)(error)
        if (isDiskFull(error)) refuse("diskFull")
        else if (isCurrent()) setState({ error: t("quorvel.workspace.failed") })
      }
    }

  return { refuse, withErrorReport }
}

/** Returns the value of a successful answer. Throws for a failure. */
export function unwrapResult<Value>(answer: DesktopResult<Value>) {
  if (!answer.ok) throw new Error(answer.code)
  return answer.value
}

/** Recognises the error that `unwrapResult` throws. */
export const isDiskFull = (error: unknown) => error instanceof Error && error.message === "disk-full"
