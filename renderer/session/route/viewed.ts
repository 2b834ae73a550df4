import { type Accessor, createEffect } from "solid-js"
import { useNotification } from "#renderer/state/notification/notification.ts"

/** Marks the notifications of the visible session as seen. */
export function useViewedNotices(sessionID: Accessor<string | undefined>) {
  const notification = useNotification()
  createEffect(() => {
    const id = notification.ready() && sessionID()
    if (id && notification.session.unseenCount(id) > 0) notification.session.markViewed(id)
  })
}
