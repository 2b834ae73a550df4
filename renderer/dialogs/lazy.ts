import { type JSX, onCleanup } from "solid-js"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { useRequestFailure } from "./failure.ts"

/** Shows a dialog once its module has loaded, unless a later request was made or the caller has gone meanwhile. */
export function useLazyDialog() {
  const [dialog, report] = [useDialog(), useRequestFailure()]
  let latest = 0
  onCleanup(() => latest++)

  return async <Module>(loading: Promise<Module>, render: (module: Module) => JSX.Element) => {
    const request = ++latest
    try {
      const module = await loading
      if (request === latest) await dialog.show(() => render(module))
    } catch (error) {
      report(error)
    }
  }
}
