import { createEffect, untrack } from "solid-js"
import { usePlatform } from "#renderer/platform/platform.ts"
import { type Persisted, persisted, removePersisted } from "#renderer/platform/storage/persisted.ts"
import { draftPromptTarget, type PersistTarget } from "#renderer/platform/storage/target.ts"
import type { ModelKey } from "#renderer/state/model/key.ts"

const MAX_TITLE_LENGTH = 80

/** What a new draft begins with. */
export interface DraftSeed {
  prompt?: string | undefined
  model?: (ModelKey & { variant?: string | null | undefined }) | undefined
}

/** The stored prompts of draft tabs. What such a record holds is the prompt's own business. */
export function createDraftPrompts(onTitle: (draftID: string, title: string) => void) {
  const platform = usePlatform()
  const seeds = new Map<string, DraftSeed>()
  const discarded = new Set<string>()

  function seed(draftID: string, seed: DraftSeed) {
    discarded.delete(draftID)
    seeds.set(draftID, seed)
  }

  /** `persisted` for a draft: it begins with the draft's seed, names the tab, and takes no writes once discarded. */
  function open<Prompt extends object>(
    draftID: string,
    prompt: Pick<PersistTarget, "migrate"> & {
      initial: (seed?: DraftSeed) => Prompt
      text: (prompt: Readonly<Prompt>) => string
    }
  ): Persisted<Prompt> {
    const target = { ...draftPromptTarget(draftID), ...(prompt.migrate && { migrate: prompt.migrate }) }
    const [state, update, ready] = persisted(target, prompt.initial(), platform)
    const seed = seeds.get(draftID)
    seeds.delete(draftID)
    if (seed?.prompt || seed?.model) update((draft) => Object.assign(draft, prompt.initial(seed)))
    // Nothing is stored of a new draft, and whoever begins one writes at once.
    const canWrite = Object.assign(() => seed !== undefined || ready(), { promise: ready.promise })

    createEffect(() => {
      if (!ready()) return
      const title = draftTitle(prompt.text(state))
      untrack(() => onTitle(draftID, title))
    })
    // An attachment that finishes loading after the draft was sent would bring the deleted record back.
    return [state, (change) => void (discarded.has(draftID) || update(change)), canWrite]
  }

  function discard(draftID: string) {
    seeds.delete(draftID)
    discarded.add(draftID)
    removePersisted(draftPromptTarget(draftID), platform)
  }

  return { seed, open, discard }
}

function draftTitle(text: string) {
  const line = /\S.*/.exec(text)?.[0] ?? ""
  return line
    .slice(0, MAX_TITLE_LENGTH)
    .toWellFormed()
    .replace(/\uFFFD$/, "")
    .trimEnd()
}
