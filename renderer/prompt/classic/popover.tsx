/*
 * Renders one suggestion of the message box as an icon, a label, a description, an optional origin
 * tag and its keys. The kind and the ending of the label decide how the name is laid out.
 */
import { Match, Show, Switch } from "solid-js"
import { Tag } from "#renderer/kit/display/chip.tsx"
import { getDirectory, getFilename } from "#renderer/kit/path.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { PromptInputV2Suggestion } from "#renderer/prompt/editor/suggestion/suggestion-rows.ts"
import { PromptInputV2SuggestionIcon } from "#renderer/prompt/editor/view/popover.tsx"
import "./popover.css"

/** A row of the "@" and "/" lists. Files are shown as paths, and commands with their origin. */
export function PromptPopoverRow(props: { item: PromptInputV2Suggestion }) {
  const { t } = useLanguage()
  // The folder case must come first, because a folder also has the kind "file" and would match the
  // second case too. A label ending in a slash or backslash stays whole; any other path is split
  // into its directory and its name.
  return (
    <>
      <PromptInputV2SuggestionIcon item={props.item} />
      <Switch fallback={<span data-slot="label">{props.item.label}</span>}>
        <Match when={props.item.kind === "file" && /[/\\]$/.test(props.item.label)}>
          <span data-slot="folder">{props.item.label}</span>
        </Match>
        <Match when={props.item.kind === "file"}>
          <span data-slot="folder">{getDirectory(props.item.label)}</span>
          <span data-slot="label">{getFilename(props.item.label)}</span>
        </Match>
      </Switch>
      <span data-slot="description">{props.item.description}</span>
      <Show when={props.item.origin}>{(origin) => <Tag>{t(`prompt.slash.badge.${origin()}`)}</Tag>}</Show>
      <span data-slot="keybind">{props.item.keybind?.join("+")}</span>
    </>
  )
}
