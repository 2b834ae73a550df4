import { createContext, useContext } from "solid-js"
import { usePlatform } from "#renderer/platform/platform.ts"

/** Shows a file of the project. If it is undefined, file names are not links. */
export const FileOpener = createContext<(path: string) => void>()

const RIGHT_BUTTON = 2

/** Returns a listener for "click" and "auxclick" that opens links outside, so that the window never navigates. */
export function useLinkOpener() {
  const platform = usePlatform()
  const openFile = useContext(FileOpener)
  return (event: MouseEvent) => {
    const target = event.target instanceof Element ? event.target.closest("a, button") : null
    const link = target?.closest("a")
    if (!(link instanceof HTMLAnchorElement) || event.button === RIGHT_BUTTON) return
    event.preventDefault()
    // A citation or an image's button inside a link handles its own click.
    if (link !== target) return
    const file = link.dataset["file"]
    if (file === undefined) platform.openExternal(link.href)
    else openFile?.(file)
  }
}
