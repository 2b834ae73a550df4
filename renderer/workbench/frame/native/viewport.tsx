/*
 * Renders the placeholder that lies under a page of the desktop, and holds the labels and the
 * failure logger that the components placing such pages share. The placeholder hands its element
 * to the caller and then reports its bounds, but moving the page is left to the caller. Loading
 * and failure come in as props.
 */
import { onCleanup, Show } from "solid-js"
import type { PageBounds } from "#common/bridge/occlusion.ts"
import type { SidebarLabels } from "#common/bridge/tabs.ts"
import { createDelayedPending, LoadingStatus } from "#renderer/kit/display/loader.tsx"
import { followBounds } from "#renderer/kit/element-bounds.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { PanelFailure } from "#renderer/workbench/frame/panel/panel-notices.tsx"

interface ViewportProps {
  ref: (element: HTMLElement) => void
  loading: boolean
  failed: boolean
  onResize: (bounds: PageBounds) => void
  onRefresh: () => void
}

/** The region that a native view covers. Its content is visible only before the view appears, or after an error. */
export function NativeViewport(props: ViewportProps) {
  const { t } = useLanguage()
  // Failure wins over loading: with both flags set, the view no longer counts as pending.
  const takesLong = createDelayedPending(() => props.loading && !props.failed)
  return (
    <div
      ref={(element) => {
        // The handler is read from the props at each report, so the current one is called. The
        // function that followBounds returns runs when the placeholder is removed.
        onCleanup(followBounds(element, (bounds) => props.onResize(bounds)))
        props.ref(element)
      }}
      data-native-viewport=""
      data-component="panel-notice"
      aria-busy={props.loading}
    >
      <Show when={takesLong()}>
        <LoadingStatus>{t("quorvel.workspace.loading")}</LoadingStatus>
      </Show>
      <Show when={props.failed}>
        <PanelFailure onRefresh={props.onRefresh} />
      </Show>
    </div>
  )
}

/**
 * The labels are finished texts, so a caller has to call this again to get them in another
 * language.
 */
export const sidebarLabels = (t: Translator["t"]): SidebarLabels => ({
  title: t("quorvel.writing.directory"),
  expand: t("quorvel.writing.expandFiles"),
  collapse: t("quorvel.writing.collapseFiles"),
  back: t("quorvel.back"),
  tools: t("quorvel.writing.tools")
})

/** For calls whose result nothing waits for. */
export const logViewFailure = logFailure("place or hide a desktop view")
