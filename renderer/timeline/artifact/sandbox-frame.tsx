// A page that the agent has written, in a sandboxed frame. Its scripts run in an origin of their own, without access to
// the app.

import { createMemo, createSignal, onCleanup, onMount, Show } from "solid-js"
import { isRecord } from "#common/json.ts"
import { SANDBOX_ONLINE, SANDBOX_PAGE } from "#common/network/page-file.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { artifactScrollEvent } from "#renderer/kit/scroll/auto-scroll.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { WHEEL_MESSAGE, withArtifactScroll } from "#renderer/timeline/artifact/sandbox-page.ts"

const BLOCKED_MESSAGE = "kestrune:artifact-blocked"
const CLICK_MESSAGE = "kestrune:artifact-click"
const MAX_LIVE_FRAMES = 3
const MAX_WHEEL_DELTA = 2000

/** The previews in the viewport. Only the last few of them have a running frame. */
const [onScreen, setOnScreen] = createSignal<readonly Element[]>([])

interface FrameProps {
  title: string
  html: string
  /**
   * Whether the page may use the network. The user decides, because prompt injection could make the page send out the
   * user's text.
   */
  online: boolean
  onGoOnline: () => void
}

/** Creates a new frame for each change, because the document and the content policy of a frame can't be replaced. */
export function SandboxFrame(props: FrameProps) {
  const html = createMemo(() => props.html)
  const online = createMemo(() => props.online)
  return (
    <Show when={{ html: html(), online: online() }} keyed>
      {(page) => <RunningPage {...props} page={page} />}
    </Show>
  )
}

function RunningPage(props: FrameProps & { page: Pick<FrameProps, "html" | "online"> }) {
  const { t } = useLanguage()
  const [wantsNetwork, setWantsNetwork] = createSignal(false)
  let frame!: HTMLIFrameElement

  function handleMessage({ source, data }: MessageEvent<unknown>) {
    if (!source || source !== frame.contentWindow || !isRecord(data)) return
    const { type, delta, address } = data
    if (type === BLOCKED_MESSAGE && isOnNetwork(address)) setWantsNetwork(true)
    // The page may report a click that never happened, so it can only give away the focus, and only while it has it.
    if (type === CLICK_MESSAGE && document.activeElement === frame)
      frame.dispatchEvent(new MouseEvent("click", { bubbles: true }))
    if (type !== WHEEL_MESSAGE || typeof delta !== "number" || !Number.isFinite(delta)) return
    const detail = { delta: Math.max(-MAX_WHEEL_DELTA, Math.min(MAX_WHEEL_DELTA, delta)) }
    frame.dispatchEvent(new CustomEvent(artifactScrollEvent, { bubbles: true, detail }))
  }

  addEventListener("message", handleMessage)
  onCleanup(() => removeEventListener("message", handleMessage))

  return (
    <div data-slot="artifact-page">
      <iframe
        ref={frame}
        data-slot="artifact-frame"
        title={props.title}
        sandbox="allow-scripts"
        src={`/${SANDBOX_PAGE}${props.page.online ? SANDBOX_ONLINE : ""}`}
        on:load={{ once: true, handleEvent: () => frame.contentWindow?.postMessage(props.page.html, "*") }}
      />
      <Show when={wantsNetwork() && !props.online}>
        <div data-slot="artifact-offline">
          {t("ui.artifact.offline")}
          <Button size="compact" onClick={() => props.onGoOnline()}>
            {t("ui.artifact.goOnline")}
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

/** False for an address of the app itself, for which network access would not help. */
const isOnNetwork = (address: unknown) =>
  typeof address === "string" && /^(http|ws)s?:/.test(address) && !address.startsWith(`${location.origin}/`)
