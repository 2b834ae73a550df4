import { useQuery } from "@tanstack/solid-query"
import { createSignal } from "solid-js"
import { useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { PromptInputControls } from "#renderer/prompt/composer/controls.ts"
import type { SuggestionSources } from "#renderer/prompt/editor/suggestion/suggestion-list.ts"
import {
  agentRow,
  appCommandRow,
  fileRow,
  referenceRow,
  resourceRow,
  serverCommandRow,
  translateRow
} from "#renderer/prompt/editor/suggestion/suggestion-rows.ts"
import { useFile } from "#renderer/state/file/file.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import type { Query } from "#renderer/sync/read/queries.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useServerBundle, useServerSDK } from "#renderer/sync/server/server-choice.ts"
import { useSync } from "#renderer/sync/sync.ts"

/** The suggestions of the open project and the application for "@" and "/". */
export function useSuggestionSources(controls: () => PromptInputControls): SuggestionSources {
  const sdk = useSDK()
  const serverSDK = useServerSDK()
  const server = useServerSync()
  const sync = useSync()
  const files = useFile()
  const command = useCommand()
  const bundle = useServerBundle({ server: () => serverSDK().server })
  const { t } = useLanguage()
  // Listing resources starts the MCP servers, so nothing is requested before the first "@".
  const [isWanted, setWanted] = createSignal(false)
  const useOnDemand = <Answer>(query: () => Query<Answer>) =>
    useQuery(
      () => ({ ...query(), enabled: isWanted() }),
      () => bundle().queryClient
    )
  const references = useOnDemand(() => server().queryOptions.references(sdk().directory))
  const resources = useOnDemand(() => server().queryOptions.mcpResources(sdk().directory))

  function openFiles() {
    const { tabs } = controls().session
    return [tabs.active() ?? [], tabs.all()].flat().flatMap((tab) => files.pathFromTab(tab) ?? [])
  }

  return {
    prepareContext: () => setWanted(true),
    context: () => [
      ...(references.data ?? []).filter(({ hidden }) => !hidden).map(referenceRow),
      ...controls()
        .agents.available.filter(({ hidden, mode }) => !hidden && mode !== "primary")
        .map((agent) => translateRow(agentRow(agent), t)),
      ...Object.values(resources.data ?? {}).map(resourceRow),
      ...[...new Set(openFiles())].map(fileRow)
    ],
    searchContextFiles: async (query) => (await files.searchFilesAndDirectories(query)).map(fileRow),
    commands: () => [
      ...command.options
        .filter(({ slash, disabled }) => slash && !disabled)
        .map((one) => appCommandRow(one, command.keybindParts(one.id), () => command.trigger(one.id, "slash"))),
      ...sync().data.command.map((one) => translateRow(serverCommandRow(one), t))
    ]
  }
}
