// The agent and model that the user has chosen in a directory, for each session and for a new draft.

import { useParams } from "@solidjs/router"
import { batch, createEffect, createMemo, createRoot, createSignal, on, untrack } from "solid-js"
import { isRecord } from "#common/json.ts"
import type { UserMessage } from "#common/records/message.ts"
import { adjacentItem } from "#renderer/kit/list/adjacent.ts"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { snapshot } from "#renderer/kit/state.ts"
import { base64Encode } from "#renderer/platform/base64.ts"
import { type Platform, usePlatform } from "#renderer/platform/platform.ts"
import type { ServerScope } from "#renderer/platform/scope.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"
import { WORKSPACE_KEY } from "#renderer/state/directory/session-cache.ts"
import { createModelSelection, type ModelChoice } from "#renderer/state/model/selection.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useSync } from "#renderer/sync/sync.ts"

interface Choice extends ModelChoice {
  agent?: string | undefined
}

export const { provider: LocalProvider, use: useLocal } = createSimpleContext({ name: "Local", init: createLocal })

function createLocal() {
  const sdk = useSDK()
  const platform = usePlatform()
  const params = useParams<{ id?: string }>()
  const { scope, directory } = sdk()
  const [saved, update] = openSavedChoices(scope, directory, platform)
  const [draft, setDraft] = createSignal<Choice>()
  /** The draft's choice after it was moved to the new session. Used until the address has changed to that session. */
  const [promotedChoice, setPromotedChoice] = createSignal<Choice>()
  createEffect(
    on(
      () => params.id,
      () => setPromotedChoice(undefined),
      { defer: true }
    )
  )

  const choice = () => (params.id ? saved.session[params.id] : (draft() ?? promotedChoice()))

  function write(changes: Choice) {
    const { id } = params
    if (id) update(({ session }) => (session[id] = { ...session[id], ...snapshot(changes) }))
    else setDraft({ ...choice(), ...changes })
  }

  const agent = createAgentChoice(choice, write)
  const model = createModelSelection({
    agent: agent.current,
    choice,
    write,
    preferred: (lastSent) => [params.id ? undefined : lastSent, agent.current()?.model]
  })

  /** Moves the draft's choice to its new session, which may be in another directory. */
  function promote(sessionDirectory: string, sessionID: string, draftChoice: Choice | undefined = choice()) {
    if (!draftChoice) return
    const movedChoice = snapshot(draftChoice)
    createRoot((release) => {
      const [, update] = openSavedChoices(scope, sessionDirectory, platform)
      update(({ session }) => (session[sessionID] = snapshot(movedChoice)))
      release()
    })
    batch(() => {
      setPromotedChoice(movedChoice)
      setDraft(undefined)
    })
  }

  /** Uses the agent and model of a message, if nothing is stored for its session yet. */
  function restore({ sessionID, agent, model }: Pick<UserMessage, "sessionID" | "agent" | "model">) {
    if (untrack(() => sessionID !== params.id || saved.session[sessionID])) return
    const { providerID, modelID, variant = null } = model
    update(({ session }) => (session[sessionID] ??= { agent, model: { providerID, modelID }, variant }))
  }

  return { slug: () => base64Encode(directory), agent, model, result: { promote, restore } }
}

function createAgentChoice(choice: () => Choice | undefined, write: (changes: Choice) => void) {
  const sync = useSync()
  const settings = useSettings()
  const findAgent = (name: string | undefined) => list().find((agent) => agent.name === name)

  // The server lists the default agent first. It is always offered, even if it is a custom agent.
  const list = createMemo(() =>
    sync()
      .data.agent.filter((agent) => agent.mode !== "subagent" && !agent.hidden)
      .filter(
        (agent, index) =>
          index === 0 || agent.native !== false || agent.name === choice()?.agent || settings.general.showCustomAgents()
      )
  )
  const selected = () => findAgent(choice()?.agent)
  const current = () => selected() ?? list()[0]

  /** Selects an agent, with its own model and variant if it has any. */
  function set(name: string | undefined) {
    const agent = findAgent(name)
    if (!agent) return
    const { model, variant } = agent
    write({ agent: agent.name, ...(model && { model: { ...model } }), ...(variant && { variant }) })
  }

  function move(direction: 1 | -1) {
    const index = list().findIndex((agent) => agent === current())
    set(adjacentItem(list(), index, direction)?.name)
  }

  return { list, current, selected, visible: () => list().length > 1, set, move }
}

const openSavedChoices = (scope: ServerScope, directory: string, platform: Platform) =>
  persisted<{ session: Record<string, Choice> }>(
    Persist.shared({ ...Persist.serverWorkspace(scope, directory, "model-selection"), migrate: migrateChoices }),
    { session: {} },
    platform
  )

function migrateChoices(stored: unknown) {
  if (!isRecord(stored)) return { session: {} }
  if (isRecord(stored["session"])) return { session: stored["session"] }
  const picks = isRecord(stored["pick"]) ? Object.entries(stored["pick"]) : []
  return { session: Object.fromEntries(picks.filter(([key]) => key !== WORKSPACE_KEY)) }
}
