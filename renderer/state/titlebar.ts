// The two places in the title bar that the open page fills with its own controls.

import { createSignal, onCleanup } from "solid-js"

export type TitlebarMountName = "center" | "right"

const [center, setCenter] = createSignal<HTMLElement>()
const [right, setRight] = createSignal<HTMLElement>()

export const useTitlebarCenterMount = () => center
export const useTitlebarRightMount = () => right

/** Lasts as long as the reactive owner, unless a newer title bar has taken over by then. */
export function offerTitlebarMount(name: TitlebarMountName, element: HTMLElement) {
  const setMount = name === "center" ? setCenter : setRight
  setMount(element)
  onCleanup(() => setMount((offered) => (offered === element ? undefined : offered)))
}
