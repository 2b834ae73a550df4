import { onMount, Show } from "solid-js"
import { compareNames } from "#common/file-name/name-order.ts"
import { ProviderIcon } from "#renderer/dialogs/model/provider-icon.tsx"
import { presetOf, presets } from "#renderer/dialogs/provider/presets.ts"
import { Tag } from "#renderer/kit/display/chip.tsx"
import { List } from "#renderer/kit/list/list.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { useProviders } from "#renderer/state/model/providers.ts"

/** Can't be the id of a provider, as those contain no colon. */
export const CUSTOM_ID = ":custom"

interface Row {
  id: string
  name: string
  aliases?: string
}

const notes = [
  [/^:custom$/, "dialog.provider.custom.note"],
  [/^deepseek$/, "dialog.provider.deepseek.note"],
  [/^alibaba-cn$/, "dialog.provider.qwen.note"],
  [/^moonshotai-cn$/, "dialog.provider.kimi.note"],
  [/^zhipuai$/, "dialog.provider.glm.note"],
  [/^siliconflow-cn$/, "dialog.provider.siliconflow.note"],
  [/^openrouter$/, "dialog.provider.openrouter.note"],
  [/^(ollama|lmstudio)$/, "dialog.provider.local.note"],
  [/^openai$/, "dialog.provider.openai.note"],
  [/^anthropic$/, "dialog.provider.anthropic.note"]
] as const

export const noteOf = (id: string) => notes.find(([pattern]) => pattern.test(id))?.[1]

/** Lists the presets, the custom entry, and all other providers of the catalog. */
export function ProviderPicker(props: { providers: ReturnType<typeof useProviders>; onSelect: (id: string) => void }) {
  const { t } = useLanguage()
  const rows = (): Row[] => [
    ...presets,
    { id: CUSTOM_ID, name: t("settings.providers.tag.custom"), aliases: "custom" },
    ...[...props.providers.all().values()]
      .filter(({ id }) => !presetOf(id))
      .sort((a, b) => compareNames(a.name, b.name))
  ]
  // The dialog moves the focus only when it opens, not when the user goes back.
  onMount(() => document.querySelector<HTMLElement>(".qv-connect-dialog [autofocus]")?.focus())

  return (
    <List
      items={rows()}
      key={(row) => row.id}
      filterKeys={["id", "name", "aliases"]}
      skipFilter={(row) => row.id === CUSTOM_ID}
      groupBy={(row) => t(`dialog.provider.group.${presetOf(row.id) ? "popular" : "other"}`)}
      search={{ placeholder: t("dialog.provider.search.placeholder"), autofocus: true }}
      activeIcon="chevron-right"
      onSelect={(row) => props.onSelect(row.id)}
    >
      {(row) => (
        <span data-provider-id={row.id}>
          <ProviderIcon id={row.id === CUSTOM_ID ? "synthetic" : row.id} />
          {row.name}
          <Show when={noteOf(row.id)}>{(key) => <span data-slot="provider-note">{t(key())}</span>}</Show>
          <Show when={props.providers.connected().some(({ id }) => id === row.id)}>
            <Tag>{t("dialog.provider.tag.connected")}</Tag>
          </Show>
        </span>
      )}
    </List>
  )
}
