/*
 * Shows the directory's MCP servers as a searchable list in which a server can be switched on and
 * off. Focus stays in the search field: the filtered list handles its keys and keeps the active
 * name, and each row compares itself with that name. Choosing an entry with the list and using the
 * switch in a row both end in the same toggle.
 */
import { createEffect, createUniqueId, For, Show } from "solid-js"
import { McpRow } from "#renderer/dialogs/mcp/mcp-row.tsx"
import { useMcpServers } from "#renderer/dialogs/mcp/servers.ts"
import { useMcpToggle } from "#renderer/dialogs/mcp/toggle.ts"
import { SearchField } from "#renderer/dialogs/search-field.tsx"
import { DialogBody, DialogFrame, DialogHeader, DialogTitleGroup } from "#renderer/kit/dialog/dialog-frame.tsx"
import { useFilteredList } from "#renderer/kit/list/filtered.ts"
import { optionID } from "#renderer/kit/list/option-id.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./mcp-dialog.css"

export function DialogSelectMcp() {
  const servers = useMcpServers()
  const mcpToggle = useMcpToggle()
  const { t } = useLanguage()
  // Prefixes the option ids, so that the search field's activeID and the rows' ids agree and stay
  // unique in the page.
  const id = createUniqueId()
  const isFiltered = () => list.filter().trim() !== ""
  const list = useFilteredList({
    // The status is the translated label, so a search can also find servers by state. A changed
    // status makes new objects, which is why the list below is mapped to plain names: For then
    // keeps the existing rows.
    items: () => servers.names().map((name) => ({ name, status: servers.describe(name).label })),
    key: ({ name }) => name,
    filterKeys: ["name", "status"],
    // The toggle itself doesn't check canSwitch, so a server in an unknown state has to be stopped
    // here.
    onSelect: ({ name }) => void (servers.describe(name).canSwitch && mcpToggle.toggle(name))
  })

  // The pointer activates a row only if it has really moved. Otherwise rows that scroll under a
  // resting pointer would take the selection from the keyboard.
  function Row(props: { name: string }) {
    let row!: HTMLLIElement
    createEffect(() => list.active() === props.name && row.scrollIntoView({ block: "nearest" }))
    return (
      <li
        ref={row}
        id={optionID(id, props.name)}
        // In spite of its switch: at any other role, screen readers would keep the next letters from the search field.
        role="option"
        aria-selected={list.active() === props.name}
        data-active={list.active() === props.name}
        onMouseMove={({ movementX, movementY }) => (movementX || movementY) && list.setActive(props.name)}
      >
        <McpRow name={props.name} servers={servers} mcpToggle={mcpToggle} />
      </li>
    )
  }

  return (
    <DialogFrame bodyLayout="edge-to-edge" containerClass="qv-mcp-dialog">
      <DialogHeader>
        <DialogTitleGroup
          title={t("dialog.mcp.title")}
          description={
            servers.areKnown()
              ? t("dialog.mcp.description", { enabled: servers.connected(), total: servers.names().length })
              : t("mcp.status.pending")
          }
        />
      </DialogHeader>
      <DialogBody>
        <SearchField
          autofocus
          label={t("common.search.placeholder")}
          activeID={optionID(id, list.active())}
          value={list.filter()}
          onChange={list.onInput}
          onKeyDown={list.onKeyDown}
        />
        <ul role={list.flat().length > 0 ? "listbox" : undefined} aria-label={t("dialog.mcp.title")}>
          <For
            each={list.flat().map(({ name }) => name)}
            fallback={
              <Show when={servers.areKnown()}>
                <li data-slot="mcp-empty">{isFiltered() ? t("dialog.mcp.noMatch") : servers.emptyText()}</li>
              </Show>
            }
          >
            {(name) => <Row name={name} />}
          </For>
        </ul>
      </DialogBody>
    </DialogFrame>
  )
}
