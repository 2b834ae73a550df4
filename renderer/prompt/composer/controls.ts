// The choices around the message box, without the editor that renders them.

import { useQuery } from "@tanstack/solid-query"
import { type Accessor, createEffect, createMemo, on } from "solid-js"
import { usePlatform } from "#renderer/platform/platform.ts"
import { promptModelPreview } from "#renderer/prompt/model/preview.ts"
import { usePrompt } from "#renderer/prompt/state/prompt.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { useLocal } from "#renderer/state/model/local.ts"
import { useModels } from "#renderer/state/model/models.ts"
import { useProviders } from "#renderer/state/model/providers.ts"
import type { ModelSelection } from "#renderer/state/model/selection.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import type { Query } from "#renderer/sync/read/queries.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useServerBundle, useServerSDK } from "#renderer/sync/server/server-choice.ts"
import { useSync } from "#renderer/sync/sync.ts"

/**
 * The inner ReturnType yields the accessor and the outer one its value, so this is the plain
 * object that the accessor returns, not the accessor itself.
 */
export type PromptInputControls = ReturnType<ReturnType<typeof createPromptInputController>>

/**
 * Call it under a reactive owner where the contexts are provided, because it sets up an effect, a
 * memo and queries. Read the result through the returned accessor: the memo builds a new object
 * whenever something it read changes, so a kept object goes stale.
 */
export function createPromptInputController(input: {
  sessionKey: Accessor<string>
  /** Undefined for a draft. */
  sessionID: Accessor<string | undefined>
  /** Defaults to the session's own choice. */
  model?: ModelSelection | undefined
}) {
  const sdk = useSDK()
  const sync = useSync()
  const server = useServerSync()
  const local = useLocal()
  const layout = useLayout()
  const preview = useModelPreview()
  const isDraft = () => !input.sessionID()
  // The directory is read inside the accessor, so the query follows the SDK when its directory
  // changes.
  const agentsLoading = useLoading(() => server().queryOptions.agents(sdk().directory))
  const providersLoading = useLoading(() => server().queryOptions.providers(sdk().directory))
  const serverProvidersLoading = useLoading(() => server().queryOptions.providers())
  const providers = useProviders(() => sdk().directory)
  const tabs = layout.tabs(input.sessionKey)
  const view = layout.view(input.sessionKey)

  // Another window may have sent a message since.
  createEffect(on(input.sessionKey, () => isDraft() && void sdk().lastSentModel.refresh()))

  // The last sent model only matters to a draft, and the agents only while their control is
  // visible. An existing session with hidden agents therefore waits for the two provider queries
  // alone.
  const modelLoading = () =>
    (isDraft() && sdk().lastSentModel.loading()) ||
    (local.agent.visible() && agentsLoading()) ||
    providersLoading() ||
    serverProvidersLoading()

  const controls = createMemo(() => ({
    agents: {
      available: sync().data.agent,
      options: local.agent.list().map((agent) => agent.name),
      current: local.agent.current()?.name ?? "",
      loading: agentsLoading(),
      visible: local.agent.visible(),
      select: local.agent.set
    },
    model: {
      selection: input.model ?? local.model,
      paid: providers.paid().length > 0,
      preview: isDraft() ? preview() : undefined,
      loading: modelLoading()
    },
    session: { id: input.sessionID(), tabs, reviewPanel: view.reviewPanel }
  }))
  return controls
}

/**
 * The contexts are looked up once, during setup. The returned function reads their signals afresh,
 * so the memo that calls it tracks them and recomputes the preview. A last sent model that is now
 * hidden is passed as undefined and can't be previewed.
 */
function useModelPreview() {
  const sdk = useSDK()
  const server = useServerSync()
  const local = useLocal()
  const models = useModels()
  const prompt = usePrompt()
  const platform = usePlatform()
  return () => {
    const { provider: catalog, config } = server().data
    const lastSent = sdk().lastSentModel.current()
    return promptModelPreview({
      catalog,
      selected: prompt.model.current(),
      agent: local.agent.current()?.model,
      selectedAgent: local.agent.selected() !== undefined,
      lastSent: lastSent && !models.hidden(lastSent) ? lastSent : undefined,
      configured: config.model,
      primaryProvider: platform.modelPickerProvider,
      agentServiceConfigured: "kestrune" in (config.provider ?? {})
    })
  }
}

/** Returns true until the query has succeeded or failed once. Fetching is left to the stores. */
function useLoading<Answer>(query: Accessor<Query<Answer>>) {
  const sdk = useServerSDK()
  const bundle = useServerBundle({ server: () => sdk().server })
  // With `enabled: false` this only observes the cache entry in the bundle's query client. If no
  // store ever fetches the query, it stays pending.
  const result = useQuery(
    () => ({ ...query(), enabled: false }),
    () => bundle().queryClient
  )
  // The property has to be read inside the function. Reading it once during setup would lose the
  // reactivity.
  return () => result.isPending
}
