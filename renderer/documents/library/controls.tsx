// The controls that the home and its trash have in common.

import { For, type ParentProps } from "solid-js"
import {
  type DocumentFilter,
  documentFilters,
  type DocumentType,
  documentTypes,
  typeColor
} from "#renderer/documents/types.ts"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { TextInputV2 } from "#renderer/kit/control/field/text-input.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { MenuV2 } from "#renderer/kit/menu/menu.tsx"
import { TabsV2 } from "#renderer/kit/panel/tabs.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./library.css"

export const LibrarySearch = (props: { label: string; value: string; onChange: (text: string) => void }) => (
  <TextInputV2
    class="qv-library-search"
    appearance="large"
    role="searchbox"
    leadingIcon={<Icon name="search" />}
    aria-label={props.label}
    placeholder={props.label}
    value={props.value}
    showClearButton={props.value !== ""}
    onClearClick={() => props.onChange("")}
    // What an input method still spells out would match nothing and empty the list.
    onInput={(event) => event.isComposing || props.onChange(event.currentTarget.value)}
    onCompositionEnd={(event) => props.onChange(event.currentTarget.value)}
  />
)

export function LibraryFilters(props: {
  label: string
  value: DocumentFilter
  disabled?: boolean
  onChange: (filter: DocumentFilter) => void
}) {
  const { t } = useLanguage()
  return (
    <TabsV2
      variant="alt"
      class="qv-library-filters"
      value={props.value}
      disabled={props.disabled ?? false}
      onChange={(value) => props.onChange(documentFilters.find((filter) => filter === value) ?? "all")}
    >
      <TabsV2.List aria-label={props.label}>
        <For each={documentFilters}>
          {(filter) => (
            <TabsV2.Trigger value={filter}>
              {filter === "all" ? t("quorvel.documents.all") : documentTypes[filter].label}
            </TabsV2.Trigger>
          )}
        </For>
      </TabsV2.List>
    </TabsV2>
  )
}

/** Three dots that open the children as a menu. */
export const LibraryMenu = (props: ParentProps<{ label: string; name: string; disabled?: boolean }>) => (
  <MenuV2 placement="bottom-end">
    <MenuV2.Trigger
      as={IconButton}
      variant="ghost-muted"
      icon="more"
      aria-label={props.label}
      title={props.name}
      disabled={props.disabled ?? false}
    />
    <MenuV2.Portal>
      <MenuV2.Content aria-label={props.name}>{props.children}</MenuV2.Content>
    </MenuV2.Portal>
  </MenuV2>
)

export const TypeIcon = (props: { type: DocumentType }) => (
  <Icon name={documentTypes[props.type].icon} style={typeColor(props.type)} />
)

export const TypeTile = (props: { type: DocumentType; folder?: "folder" | "folder-open" | undefined }) => (
  <span data-component="type-tile" style={typeColor(props.folder ? "word" : props.type)}>
    <Icon name={props.folder ?? documentTypes[props.type].icon} />
  </span>
)
