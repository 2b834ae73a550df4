import { createEffect, on, onCleanup, untrack } from "solid-js"
import { createState } from "#renderer/kit/state.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { type Persisted, persisted, removePersisted } from "#renderer/platform/storage/persisted.ts"
import { draftPromptTarget, type PersistTarget } from "#renderer/platform/storage/target.ts"
import type { ModelKey } from "#renderer/state/model/key.ts"

const MAX_TITLE_LENGTH = 80

/** The initial content of a new draft. */
export interface DraftSeed {
  prompt?: string | undefined
  model?: (ModelKey & { variant?: string | null | undefined }) | undefined
}

/** Stores the prompts of draft tabs. The caller defines the format of a prompt. */
export function createDraftPrompts(onTitle: (draftID: string, title: string) => void) {
  const platform = usePlatform()
  const seeds = new Map<string, DraftSeed>()
  const discarded = new Set<string>()
  const [renewals, updateRenewals] = createState<Record<string, number>>({})

  function seed(draftID: string, seed: DraftSeed) {
    discarded.delete(draftID)
    seeds.set(draftID, seed)
  }

  /**
   * Like `persisted`, for the prompt of a draft. Starts with the draft's seed, updates the tab's title, and ignores
   * writes after `discard`.
   */
  function open<Prompt extends object>(
    draftID: string,
    prompt: Pick<PersistTarget, "migrate"> & {
      initial: (seed?: DraftSeed) => Prompt
      text: (prompt: Readonly<Prompt>) => string
      /** Undoes what a new conversation must not begin with. */
      renew: (prompt: Prompt) => unknown
    }
  ): Persisted<Prompt> {
    const target = { ...draftPromptTarget(draftID), ...(prompt.migrate && { migrate: prompt.migrate }) }
    const [state, update, ready] = persisted(target, prompt.initial(), platform)
    const seed = seeds.get(draftID)
    seeds.delete(draftID)
    if (seed?.prompt || seed?.model) update((draft) => Object.assign(draft, prompt.initial(seed)))
    // A new draft can be edited at once, because nothing is stored for it yet.
    const canWrite = Object.assign(() => seed !== undefined || ready(), { promise: ready.promise })

    function updateTitle() {
      const title = draftTitle(prompt.text(state))
      untrack(() => onTitle(draftID, title))
    }
    createEffect(() => ready() && updateTitle())
    let isClosed = false
    onCleanup(() => (isClosed = true))
    createEffect(
      on(
        () => ready() && renewals[draftID],
        (isRenewed) => isRenewed && !prompt.text(state) && update(prompt.renew)
      )
    )
    function write(change: (draft: Prompt) => void) {
      // An attachment that loads late would restore the deleted record.
      if (discarded.has(draftID)) return
      update(change)
      // A text that could not be sent returns to its draft, whose tab may have been closed meanwhile.
      if (isClosed) updateTitle()
    }
    return [state, write, canWrite]
  }

  /** For a draft in which the user may start another conversation. One with text stays as it is. */
  const renew = (draftID: string) => updateRenewals((draft) => (draft[draftID] = (draft[draftID] ?? 0) + 1))

  function discard(draftID: string) {
    seeds.delete(draftID)
    discarded.add(draftID)
    removePersisted(draftPromptTarget(draftID), platform)
  }

  return { seed, open, renew, discard }
}

function draftTitle(text: string) {
  const line = /\S.*/.exec(text)?.[0] ?? ""
  return line
    .slice(0, MAX_TITLE_LENGTH)
    .toWellFormed()
    .replace(/\uFFFD$/, "")
    .trimEnd()
}
