import type { JSX } from "solid-js"
import { useRequestFailure } from "#renderer/dialogs/failure.ts"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { createFreshness } from "#renderer/kit/freshness.ts"

/** Returns a function that shows a dialog once its module is loaded, unless it is called again meanwhile. */
export function useLazyDialog() {
  const dialog = useDialog()
  const report = useRequestFailure()
  const requests = createFreshness()

  return async <Module>(modulePromise: Promise<Module>, render: (module: Module) => JSX.Element) => {
    const isWanted = requests.supersede()
    try {
      await dialog.load(modulePromise, render, { isWanted })
    } catch (error) {
      report(error)
    }
  }
}
