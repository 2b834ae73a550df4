// A page that the agent has written, in a sandboxed frame. Its scripts run in an origin of their own, without access to
// the app.

import { createMemo, createSignal, For, onCleanup, onMount, Show, untrack } from "solid-js"
import { isRecord } from "#common/json.ts"
import { sandboxAddress, siteOf } from "#common/network/sandbox.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { artifactScrollEvent } from "#renderer/kit/scroll/auto-scroll.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { WHEEL_MESSAGE, withArtifactScroll } from "#renderer/timeline/artifact/sandbox-page.ts"

const BLOCKED_MESSAGE = "kestrune:artifact-blocked"
const CLICK_MESSAGE = "kestrune:artifact-click"
const MAX_LIVE_FRAMES = 3
const MAX_WHEEL_DELTA = 2000
const MAX_ASKED_SITES = 6
/** Longer than a double click, whose second click could otherwise allow the next sites. */
const COLLECT_MS = 700

/** The previews in the viewport. Only the last few of them have a running frame. */
const [onScreen, setOnScreen] = createSignal<readonly Element[]>([])

interface FrameProps {
  title: string
  html: string
  /** The sites that the page may contact. */
  sites: readonly string[]
  onAllowSites: (sites: readonly string[]) => void
}

/** Creates a new frame for each change, because the document and the content policy of a frame can't be replaced. */
export function SandboxFrame(props: FrameProps) {
  const html = createMemo(() => props.html)
  const address = createMemo(() => sandboxAddress(props.sites))
  return (
    <Show when={{ html: html(), address: address() }} keyed>
      {(page) => <RunningPage {...props} page={page} />}
    </Show>
  )
}

function RunningPage(props: FrameProps & { page: { html: string; address: string } }) {
  const { t } = useLanguage()
  const [askedSites, setAskedSites] = createSignal<readonly string[]>([])
  const wantedSites = new Set<string>()
  let askTimer: ReturnType<typeof setTimeout> | undefined
  let frame!: HTMLIFrameElement

  /**
   * The list stays as it is once the user sees it, or a click could allow a site that has just been added. Other sites are
   * asked about after the click.
   */
  function askAbout(site: string) {
    if (wantedSites.size < MAX_ASKED_SITES) wantedSites.add(site)
    askTimer ??= setTimeout(() => setAskedSites([...wantedSites]), COLLECT_MS)
  }

  function handleMessage({ source, data }: MessageEvent<unknown>) {
    if (!source || source !== frame.contentWindow || !isRecord(data)) return
    const { type, delta, address } = data
    const site = type === BLOCKED_MESSAGE && typeof address === "string" ? siteOf(address) : undefined
    // The app's own files are no help to the page. An allowed site is blocked if it redirects to another one.
    const known = [location.origin, ...untrack(() => props.sites)]
    if (site !== undefined && !known.includes(site)) askAbout(site)
    // The page may report a click that never happened, so it can only give away the focus, and only while it has it.
    if (type === CLICK_MESSAGE && document.activeElement === frame)
      frame.dispatchEvent(new MouseEvent("click", { bubbles: true }))
    if (type !== WHEEL_MESSAGE || typeof delta !== "number" || !Number.isFinite(delta)) return
    const detail = { delta: Math.max(-MAX_WHEEL_DELTA, Math.min(MAX_WHEEL_DELTA, delta)) }
    frame.dispatchEvent(new CustomEvent(artifactScrollEvent, { bubbles: true, detail }))
  }

  addEventListener("message", handleMessage)
  onCleanup(() => {
    removeEventListener("message", handleMessage)
    clearTimeout(askTimer)
  })

  return (
    <div data-slot="artifact-page">
      <iframe
        ref={frame}
        data-slot="artifact-frame"
        title={props.title}
        sandbox="allow-scripts"
        src={`/${props.page.address}`}
        on:load={{ once: true, handleEvent: () => frame.contentWindow?.postMessage(props.page.html, "*") }}
      />
      <Show when={askedSites().length > 0}>
        <div data-slot="artifact-offline">
          <div>
            {t("ui.artifact.wantsSites")}
            <ul>
              <For each={askedSites()}>{(site) => <li>{site.replace("https://", "")}</li>}</For>
            </ul>
          </div>
          <Button size="compact" onClick={() => props.onAllowSites(askedSites())}>
            {t("ui.artifact.allowSites")}
          </Button>
        </div>
      </Show>
    </div>
  )
}

/** Runs the page only while it is in view. At its end, the wheel scrolls the conversation. */
export function InlineFrame(props: FrameProps) {
  const { t } = useLanguage()
  let box!: HTMLDivElement
  const setVisible = (visible: boolean) =>
    setOnScreen((boxes) => [...boxes.filter((other) => other !== box), ...(visible ? [box] : [])])
  const isLive = createMemo(() => onScreen().slice(-MAX_LIVE_FRAMES).includes(box))

  onMount(() => {
    const observer = new IntersectionObserver((entries) => setVisible(entries.at(-1)?.isIntersecting ?? false))
    observer.observe(box)
    onCleanup(() => {
      observer.disconnect()
      setVisible(false)
    })
  })

  return (
    <div ref={box} data-slot="artifact-frame-box">
      <Show when={isLive()}>
        <SandboxFrame {...props} html={withArtifactScroll(props.html)} />
      </Show>
      <Show when={!isLive() && onScreen().includes(box)}>
        <Button size="compact" icon="eye" onClick={() => setVisible(true)}>
          {t("ui.artifact.show")}
        </Button>
      </Show>
    </div>
  )
}
