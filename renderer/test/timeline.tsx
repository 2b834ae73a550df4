// The timeline of a session on a real server, in an area of 900 × 600 pixels.

import { useLocation, useNavigate, useParams } from "@solidjs/router"
import { type ParentProps, Show } from "solid-js"
import { expect } from "vitest"
import { page } from "vitest/browser"
import { File } from "#renderer/content/file/file.tsx"
import { DialogProvider } from "#renderer/kit/dialog/stack.tsx"
import { ToastRegion } from "#renderer/kit/toast/region.tsx"
import { FileComponentProvider } from "#renderer/platform/file-component.ts"
import { PromptProvider } from "#renderer/prompt/state/prompt.ts"
import { sessionHref } from "#renderer/state/route/address.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { useSync } from "#renderer/sync/sync.ts"
import { mount } from "#renderer/test/platform.tsx"
import { mouse } from "#renderer/test/pointer.ts"
import type { TestServer } from "#renderer/test/server.ts"
import { pageOn } from "#renderer/test/state.tsx"
import { MessageTimeline } from "#renderer/timeline/list/timeline.tsx"
import type { MessageActions } from "#renderer/timeline/message/user.tsx"
import { createTimelineModel } from "#renderer/timeline/model/model.ts"
import { createSessionTimelineScroll } from "#renderer/timeline/scroll/timeline-scroll-controller.ts"
import "#renderer/style.css"

/**
 * Mounts the timeline and resolves when its scroller exists. `hash` is appended to the session's
 * address unchanged. The result has the model and the scroll controller that the mounted view
 * uses, so a test can drive them directly.
 */
export async function openTimeline(
  server: TestServer,
  sessionID: string,
  { hash = "", actions }: { hash?: string; actions?: MessageActions } = {}
) {
  await page.viewport(900, 600)
  const Page = pageOn(server, sessionHref(ServerConnection.key(server.connection), sessionID) + hash)
  const wrapper = (props: ParentProps) => (
    <FileComponentProvider component={File}>
      <DialogProvider>
        <ToastRegion />
        <Page>
          <PromptProvider>{props.children}</PromptProvider>
        </Page>
      </DialogProvider>
    </FileComponentProvider>
  )
  // Assigned while `View` is rendered, so it can be used only after `mount`.
  let parts!: ReturnType<typeof createParts>

  function View() {
    // The parts are created here and not before `mount`, because their hooks need the providers of
    // `wrapper`.
    const { model, scroll } = (parts = createParts())
    return (
      <div style={{ position: "fixed", inset: 0 }}>
        <Show when={model.ready() && model.sessionID()} keyed>
          {(id) => <MessageTimeline sessionID={id} model={model} scroll={scroll} actions={actions} centered />}
        </Show>
      </div>
    )
  }

  await mount(View, { wrapper, locale: "zh" })
  await expect.poll(parts.scroll.scroller, SLOW).toBeDefined()
  // The centre of the 900 × 600 area, so that the pointer is over the timeline when a test turns
  // the wheel.
  await mouse.move({ x: 450, y: 300 })
  // Looked up on each call, because the keyed `Show` builds a new timeline when the session
  // changes.
  const root = () => parts.scroll.scroller()!
  // Returns the rows that are in the DOM at the time of the call. Without a kind, these are all
  // elements with a key.
  const rows = (kind?: string) => [
    ...root().querySelectorAll<HTMLElement>(kind ? `[data-timeline-row="${kind}"]` : "[data-timeline-key]")
  ]
  return {
    ...parts,
    root,
    rows,
    // The pixels that are left below the visible part, 0 at the very end. With a content height of
    // 2000, a visible height of 600 and a scroll position of 1300, it is 100.
    distance: () => root().scrollHeight - root().clientHeight - root().scrollTop,
    /** The first row that is visible below the header. */
    firstInView: () => rows().find((row) => row.getBoundingClientRect().bottom > 49)!
  }
}

export const SLOW = { timeout: 20_000 }

/** Adds questions of different heights without answers. Resolves to their ids. */
export async function writeQuestions(server: TestServer, sessionID: string, count: number) {
  const ids: string[] = []
  for (let index = 0; index < count; index++) {
    // The number of lines repeats from one to four: question 3 has four lines, question 4 has one
    // again.
    const text = `问题 ${index}${"\n补充说明".repeat(index % 4)}`
    // Each question is awaited before the next is sent, so the ids are in the order of the
    // questions. `noReply` keeps the session without answers.
    const sent = await server.client.session.prompt({ sessionID, noReply: true, parts: [{ type: "text", text }] })
    ids.push(sent.data.info.id)
  }
  return ids
}

/**
 * Must be called in a component below the router and the providers of the session's data. The
 * model gets functions instead of values, so it follows a change of the address or of the reverted
 * message.
 */
function createParts() {
  const params = useParams<{ id?: string }>()
  const sync = useSync()
  const model = createTimelineModel({
    sessionID: () => params.id,
    revertMessageID: () => sync().data.info[params.id ?? ""]?.revert?.messageID
  })
  return {
    sync,
    model,
    scroll: createSessionTimelineScroll({ model }),
    location: useLocation(),
    navigate: useNavigate()
  }
}
