// Loads older messages when the user scrolls near the top, when the loaded ones don't fill the view, and to reach a
// message.

import { type Accessor, createComputed, createEffect, createSignal, on } from "solid-js"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"
import type { TimelineModel } from "#renderer/timeline/model/model.ts"
import { createFrameTask } from "#renderer/timeline/scroll/frame-task.ts"
import { scrollStateOf } from "#renderer/timeline/scroll/position.ts"

export type HistoryPaging = ReturnType<typeof createHistoryPaging>

const nearTop = 200

export function createHistoryPaging(input: {
  model: TimelineModel
  scroller: Accessor<HTMLElement | undefined>
  userScrolled: Accessor<boolean>
}) {
  const { history, sessionID } = input.model
  const server = useServerSDK()
  /** Stops automatic loading, which would otherwise repeat a failing request forever. */
  const [failed, setFailed] = createSignal(false)
  const [isLoading, setLoading] = createSignal(false)
  const forgetFailure = () => void setFailed(false)
  const canLoad = () => history.hasMore() && !history.loading() && !isLoading() && !failed()

  async function loadOlder() {
    if (!canLoad()) return
    // The session can change during the request. Comparing with this id keeps a late answer from
    // marking the new session as failed or as no longer loading.
    const id = sessionID()
    setLoading(true)
    try {
      await history.loadOlder()
    } catch (error) {
      console.warn(`Could not load older messages of ${id}`, error)
      if (sessionID() === id) setFailed(true)
    } finally {
      if (sessionID() === id) setLoading(false)
    }
  }

  function loadIfDue() {
    const root = input.scroller()
    if (!root || !canLoad()) return
    // After the user has scrolled, a page is loaded at an offset below 200, so 199 loads and 200
    // doesn't. While the list follows its end, one is loaded only if the rows don't fill the view.
    if (input.userScrolled() ? root.scrollTop < nearTop : !scrollStateOf(root).overflow) void loadOlder()
  }

  // `loadOlder` leaves the flags alone after a change of session, so they are reset here;
  // otherwise an unfinished request of the previous session would block loading in this one.
  createComputed(on(sessionID, () => [setFailed(false), setLoading(false)]))
  createEffect(() => server().event.listen(({ details }) => details.type === "server.connected" && forgetFailure()))
  const loadTask = createFrameTask(loadIfDue)
  // Runs again when a load ends, so pages follow one another until the view is filled.
  createEffect(() => canLoad() && loadTask.schedule())

  return { canLoad, loadOlder, loadIfDue, loading: isLoading, failed, forgetFailure }
}
