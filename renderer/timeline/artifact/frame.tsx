// A page that the agent has made. Its scripts run, in an origin of their own that reaches nothing of ours.

import { createMemo, createSignal, onCleanup, onMount, Show } from "solid-js"
import { isRecord } from "#common/json.ts"
import { SANDBOX_PAGE } from "#common/page-file.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { artifactScrollEvent } from "#renderer/kit/scroll/auto-scroll.ts"
import { WHEEL_MESSAGE, withArtifactScroll } from "./page.ts"

const MAX_LIVE_FRAMES = 3
const MAX_WHEEL_DELTA = 2000

/** The boxes on screen; the last ones have their frame. */
const [onScreen, setOnScreen] = createSignal<readonly Element[]>([])

interface FrameProps {
  title: string
  html: string
}

/** A frame gets one document, so it is made anew for another. */
export const SandboxFrame = (props: FrameProps) => (
  <Show when={props.html} keyed>
    {(html) => (
      <iframe
        data-slot="artifact-frame"
        title={props.title}
        sandbox="allow-scripts"
        src={`/${SANDBOX_PAGE}`}
        on:load={{
          once: true,
          handleEvent: ({ currentTarget }) => currentTarget.contentWindow?.postMessage(html, "*")
        }}
      />
    )}
  </Show>
)

/** Runs only while it is on screen, and passes the wheel on to the conversation once it has scrolled to its end. */
export function InlineFrame(props: FrameProps) {
  const { t } = useI18n()
  let box!: HTMLDivElement
  const place = (visible: boolean) =>
    setOnScreen((boxes) => [...boxes.filter((other) => other !== box), ...(visible ? [box] : [])])
  const isLive = createMemo(() => onScreen().slice(-MAX_LIVE_FRAMES).includes(box))

  function forwardWheel({ source, data }: MessageEvent<unknown>) {
    if (!source || source !== box.querySelector("iframe")?.contentWindow || !isRecord(data)) return
    const { type, delta } = data
    if (type !== WHEEL_MESSAGE || typeof delta !== "number" || !Number.isFinite(delta)) return
    const detail = { delta: Math.max(-MAX_WHEEL_DELTA, Math.min(MAX_WHEEL_DELTA, delta)) }
    box.dispatchEvent(new CustomEvent(artifactScrollEvent, { bubbles: true, detail }))
  }

  onMount(() => {
    const observer = new IntersectionObserver((entries) => place(entries.at(-1)?.isIntersecting ?? false))
    observer.observe(box)
    addEventListener("message", forwardWheel)
    onCleanup(() => {
      observer.disconnect()
      removeEventListener("message", forwardWheel)
      place(false)
    })
  })

  return (
    <div ref={box} data-slot="artifact-frame-box">
      <Show when={isLive()}>
        <SandboxFrame title={props.title} html={withArtifactScroll(props.html)} />
      </Show>
      <Show when={!isLive() && onScreen().includes(box)}>
        <Button size="compact" icon="eye" onClick={() => place(true)}>
          {t("ui.artifact.show")}
        </Button>
      </Show>
    </div>
  )
}
