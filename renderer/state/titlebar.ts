// The two elements in the title bar into which the open page renders its controls.

import { createSignal, onCleanup } from "solid-js"

export type TitlebarMountName = "center" | "right"

const [center, setCenter] = createSignal<HTMLElement>()
const [right, setRight] = createSignal<HTMLElement>()

export const useTitlebarCenterMount = () => center
export const useTitlebarRightMount = () => right

/** Registers an element until the reactive owner is disposed. Doesn't remove the element of a newer title bar. */
export function registerTitlebarMount(name: TitlebarMountName, element: HTMLElement) {
  const setMount = name === "center" ? setCenter : setRight
  setMount(element)
  onCleanup(() => setMount((mounted) => (mounted === element ? undefined : mounted)))
}
