// Answers permission requests automatically. If that fails, the user is asked.

import { createEffect, onCleanup, untrack } from "solid-js"
import type { PermissionRequest } from "#common/records/permission.ts"
import { createState } from "#renderer/kit/state.ts"

const RETRY_DELAYS_MS = [1000, 2000, 4000]

/** "lineage" means that the rule depends on a parent session that isn't loaded yet. */
export type Rule = "review" | "accept" | "lineage" | "user"

export interface Ask {
  request: PermissionRequest
  directory: string
}

interface AnswerSteps {
  /** `pending` and `ruleFor` are reactive. */
  pending: () => readonly Ask[]
  ruleFor: (ask: Ask) => Rule
  /** The three steps may reject. */
  review: (ask: Ask) => Promise<unknown>
  accept: (ask: Ask) => Promise<unknown>
  lineage: (ask: Ask) => Promise<unknown>
}

type Step = Exclude<Rule, "user">

/** The steps that were taken for one request. Each one is taken only once. */
type Progress = { running?: Step } & { [Name in Step]?: "done" | "failed" }

export function createAutoResponder(steps: AnswerSteps) {
  const [progress, update] = createState<Record<string, Progress>>({})
  let isAlive = true
  onCleanup(() => (isAlive = false))

  createEffect(() => {
    const asks = steps.pending()
    for (const ask of asks) {
      const step = nextStep(ask)
      if (step && !progress[ask.request.id]?.running) untrack(() => void takeStep(step, ask))
    }
    untrack(() => forgetAllBut(asks))
  })

  /** Whether the request is being answered automatically, so that the user isn't asked. */
  function autoResponds(ask: Ask) {
    const requestProgress = progress[ask.request.id]
    return requestProgress?.running === "review" || requestProgress?.accept === "done" || nextStep(ask) !== undefined
  }

  function nextStep(ask: Ask) {
    const rule = steps.ruleFor(ask)
    return rule === "user" || progress[ask.request.id]?.[rule] ? undefined : rule
  }

  async function takeStep(step: Step, ask: Ask) {
    const { id } = ask.request
    update((draft) => (draft[id] = { ...draft[id], running: step }))
    const outcome = await tryStep(step, ask, step === "review" ? [] : RETRY_DELAYS_MS)
    update((draft) => {
      delete draft[id]?.running
      if (draft[id] && outcome) draft[id][step] = outcome
    })
  }

  /** Takes a step, with retries. Returns undefined if it is no longer needed, which is checked before each attempt. */
  async function tryStep(step: Step, ask: Ask, delaysMs: readonly number[]): Promise<Progress[Step]> {
    const isPending = steps.pending().some(({ request }) => request.id === ask.request.id)
    if (!isAlive || !isPending || steps.ruleFor(ask) !== step) return undefined
    try {
      await steps[step](ask)
      return "done"
    } catch (error) {
      console.warn(`[permission] "${step}" failed for ${ask.request.id}`, error)
      const [delayMs, ...laterDelaysMs] = delaysMs
      if (delayMs === undefined) return "failed"
      await new Promise((resolve) => setTimeout(resolve, delayMs))
      return tryStep(step, ask, laterDelaysMs)
    }
  }

  function forgetAllBut(asks: readonly Ask[]) {
    const pending = new Set(asks.map(({ request }) => request.id))
    update((draft) => {
      for (const [id, { running }] of Object.entries(draft)) if (!running && !pending.has(id)) delete draft[id]
    })
  }

  /** Called when the user turns on automatic answers, to try failed requests again. */
  function forgetFailures() {
    update((draft) => {
      for (const requestProgress of Object.values(draft)) {
        if (requestProgress.accept === "failed") delete requestProgress.accept
        if (requestProgress.review === "failed") delete requestProgress.review
        delete requestProgress.lineage
      }
    })
  }

  return { autoResponds, forgetFailures }
}
