// Sees to every pending request that is hidden from the user, and hands it back to her when that fails.

import { createEffect, onCleanup, untrack } from "solid-js"
import type { PermissionRequest } from "#common/permission.ts"
import { createState } from "#renderer/kit/state.ts"

const RETRY_DELAYS_MS = [1000, 2000, 4000]

/** "lineage": the answer depends on a parent session that is not loaded yet. */
export type Rule = "review" | "accept" | "lineage" | "user"

export interface Ask {
  request: PermissionRequest
  directory: string
}

interface AnswerSteps {
  /** Reactive, as is `rule`. */
  pending: () => readonly Ask[]
  rule: (ask: Ask) => Rule
  /** Each of these may reject. */
  review: (ask: Ask) => Promise<unknown>
  accept: (ask: Ask) => Promise<unknown>
  lineage: (ask: Ask) => Promise<unknown>
}

type Step = Exclude<Rule, "user">

/** What has been tried for one request. Each step is taken once. */
type Progress = { running?: Step } & { [Name in Step]?: "done" | "failed" }

export function createAnswers(steps: AnswerSteps) {
  const [progress, update] = createState<Record<string, Progress>>({})
  let alive = true
  onCleanup(() => (alive = false))

  createEffect(() => {
    const asks = steps.pending()
    for (const ask of asks) {
      const step = nextStep(ask)
      if (step && !progress[ask.request.id]?.running) untrack(() => void take(step, ask))
    }
    untrack(() => forgetAllBut(asks))
  })

  /** True for as long as the user need not be asked. */
  function autoResponds(ask: Ask) {
    const known = progress[ask.request.id]
    return known?.running === "review" || known?.accept === "done" || nextStep(ask) !== undefined
  }

  function nextStep(ask: Ask) {
    const rule = steps.rule(ask)
    return rule === "user" || progress[ask.request.id]?.[rule] ? undefined : rule
  }

  async function take(step: Step, ask: Ask) {
    const { id } = ask.request
    update((draft) => (draft[id] = { ...draft[id], running: step }))
    const outcome = await attempt(step, ask, step === "review" ? [] : RETRY_DELAYS_MS)
    update((draft) => {
      delete draft[id]?.running
      if (draft[id] && outcome) draft[id][step] = outcome
    })
  }

  /** No outcome when the step is no longer wanted, which is asked again after every wait. */
  async function attempt(step: Step, ask: Ask, delaysMs: readonly number[]): Promise<Progress[Step]> {
    const isPending = steps.pending().some(({ request }) => request.id === ask.request.id)
    if (!alive || !isPending || steps.rule(ask) !== step) return undefined
    try {
      await steps[step](ask)
      return "done"
    } catch (error) {
      console.warn(`[permission] "${step}" failed for ${ask.request.id}`, error)
      const [delayMs, ...later] = delaysMs
      if (delayMs === undefined) return "failed"
      await new Promise((resolve) => setTimeout(resolve, delayMs))
      return attempt(step, ask, later)
    }
  }

  function forgetAllBut(asks: readonly Ask[]) {
    const pending = new Set(asks.map(({ request }) => request.id))
    update((draft) => {
      for (const [id, { running }] of Object.entries(draft)) if (!running && !pending.has(id)) delete draft[id]
    })
  }

  /** For when the user turns a switch on: she wants another try. */
  function forgetFailures() {
    update((draft) => {
      for (const known of Object.values(draft)) {
        if (known.accept === "failed") delete known.accept
        if (known.review === "failed") delete known.review
        delete known.lineage
      }
    })
  }

  return { autoResponds, forgetFailures }
}
