import { onCleanup, Show } from "solid-js"
import type { PageBounds } from "#common/bridge/occlusion.ts"
import { createDelayedPending, LoadingStatusV2 } from "#renderer/kit/display/loader.tsx"
import type { Translator } from "#renderer/kit/language/texts.ts"
import { failed } from "#renderer/platform/failed.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { PanelFailure } from "../panel/failure.tsx"
import type { SidebarLabels } from "./bridge.ts"

interface ViewportProps {
  ref: (element: HTMLElement) => void
  loading: boolean
  failed: boolean
  onResize: (bounds: PageBounds) => void
  onRefresh: () => void
}

/** The region that a desktop view covers. What it holds is seen only before that view comes, or when it has failed. */
export function NativeViewport(props: ViewportProps) {
  const { t } = useLanguage()
  const takesLong = createDelayedPending(() => props.loading && !props.failed)
  const observer = new ResizeObserver(([entry]) => entry && props.onResize(boundsOf(entry.target)))
  onCleanup(() => observer.disconnect())
  return (
    <div
      ref={(element) => {
        observer.observe(element)
        props.ref(element)
      }}
      data-native-viewport=""
      data-component="panel-notice"
      aria-busy={props.loading}
    >
      <Show when={takesLong()}>
        <LoadingStatusV2>{t("quorvel.workspace.loading")}</LoadingStatusV2>
      </Show>
      <Show when={props.failed}>
        <PanelFailure onRefresh={props.onRefresh} />
      </Show>
    </div>
  )
}

export function boundsOf(element: Element): PageBounds {
  const { x, y, width, height } = element.getBoundingClientRect()
  return { x, y, width, height }
}

export const sidebarLabels = (t: Translator["t"]): SidebarLabels => ({
  title: t("quorvel.writing.directory"),
  expand: t("quorvel.writing.expandFiles"),
  collapse: t("quorvel.writing.collapseFiles"),
  back: t("quorvel.back")
})

/** For the calls that nobody waits for. */
export const warnOfView = failed("place or hide a desktop view")
