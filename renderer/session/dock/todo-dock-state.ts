// When the agent's task list shows above the prompt, and when it animates.

import { type Accessor, createComputed, createMemo, on, onCleanup } from "solid-js"
import { createState } from "#renderer/kit/state.ts"

export type TodoState = "hide" | "open" | "close"

const CLOSE_MS = 400

/** The list of an idle session is hidden but not cleared, because the agent may continue with it. */
export function todoState({ count, done, live }: { count: number; done: boolean; live: boolean }): TodoState {
  if (count === 0) return "hide"
  return live && !done ? "open" : "close"
}

export function createTodoDock(input: { sessionID: Accessor<string | undefined>; state: Accessor<TodoState> }) {
  const [flags, update] = createState({ dock: false, closing: false, opening: false })
  const setFlags = (next: Partial<typeof flags>) =>
    update((draft) => Object.assign(draft, { dock: false, closing: false, opening: false }, next))
  const sessionID = createMemo(input.sessionID)
  const state = createMemo(input.state)

  createComputed(
    on([sessionID, state], ([id, state], before) => {
      // No animation when the user switches to another session.
      if (!before || before[0] !== id || state === "hide") return setFlags({ dock: state === "open" })
      if (state === "open") {
        setFlags({ dock: true, opening: true })
        const frame = requestAnimationFrame(() => setFlags({ dock: true }))
        onCleanup(() => cancelAnimationFrame(frame))
      } else if (flags.dock) {
        setFlags({ dock: true, closing: true })
        const timer = setTimeout(() => setFlags({}), CLOSE_MS)
        onCleanup(() => clearTimeout(timer))
      }
    })
  )

  return { dock: () => flags.dock, closing: () => flags.closing, opening: () => flags.opening }
}
