// Renders the visible rows, each in the list of its group, and the menu that all rows share.

import { createVirtualizer } from "@tanstack/solid-virtual"
import { createEffect, createMemo, createSignal, For, on, Show } from "solid-js"
import { ScrollView } from "#renderer/kit/scroll/scroll-view.tsx"
import type { SidebarRow } from "#renderer/layout/sessions/list/sessions-rows.ts"
import type { SessionSidebarController } from "#renderer/layout/sessions/sessions-controller.ts"
import { type MenuRequest, SidebarMenu } from "#renderer/layout/sessions/view/session-menu.tsx"
import { groupLabel, Row } from "#renderer/layout/sessions/view/session-row.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/** Includes the space above a row. The heights are fixed, so that no row has to be measured. */
const HEIGHTS: Record<SidebarRow["kind"], number> = {
  heading: 40,
  project: 38,
  session: 30,
  draft: 30,
  empty: 26,
  more: 26
}

export function SessionList(props: { controller: SessionSidebarController }) {
  const { t } = useLanguage()
  const [menu, setMenu] = createSignal<MenuRequest>()
  const [viewport, setViewport] = createSignal<HTMLElement | null>(null)

  const virtualizer = createVirtualizer({
    get count() {
      return props.controller.rows().length
    },
    get getItemKey() {
      const rows = props.controller.rows()
      return (index: number) => rows[index]!.key
    },
    get estimateSize() {
      const rows = props.controller.rows()
      // The first project directly follows its heading.
      return (index: number) => HEIGHTS[rows[index - 1]?.key === "projects" ? "session" : rows[index]!.kind]
    },
    getScrollElement: viewport,
    overscan: 8,
    paddingEnd: 16,
    scrollPaddingEnd: 32
  })

  // A project without conversations is listed last, so the row of its first draft may be far below.
  const draftKey = createMemo(() => {
    const { rows, currentKey } = props.controller
    return rows().find(({ kind, key }) => kind === "draft" && key === currentKey())?.key
  })
  createEffect(
    on(
      draftKey,
      (draft) => draft && virtualizer.scrollToIndex(props.controller.rows().findIndex(({ key }) => key === draft))
    )
  )

  const visibleItems = createMemo(() => {
    const rows = props.controller.rows()
    return virtualizer.getVirtualItems().flatMap(({ index, start, size }) => {
      const row = rows[index]
      return row ? { row, start, size } : []
    })
  })
  const byKey = createMemo(() => new Map(visibleItems().map((item) => [item.row.key, item])))
  const groups = createMemo(() =>
    Map.groupBy(
      visibleItems().map(({ row }) => row),
      ({ group }) => group.key
    )
  )

  function Group(group: { key: string }) {
    const rows = () => groups().get(group.key) ?? []
    const label = createMemo(() => rows()[0] && groupLabel(rows()[0]!.group, t))
    return (
      <ul aria-label={label()}>
        <For each={rows().map(({ key }) => key)}>{(key) => <Item key={key} />}</For>
      </ul>
    )
  }

  function Item(item: { key: string }) {
    const entry = () => byKey().get(item.key)
    return (
      <Show when={entry()?.row}>
        {(row) => (
          <li data-kind={row().kind} style={{ top: `${entry()?.start}px`, height: `${entry()?.size}px` }}>
            <Row row={row()} controller={props.controller} hasMenu={menu()?.row.key === item.key} onMenu={setMenu} />
          </li>
        )}
      </Show>
    )
  }

  return (
    <nav data-slot="list" aria-label={t("quorvel.sessions.list")}>
      <ScrollView viewportRef={setViewport}>
        <div data-slot="rows" style={{ height: `${virtualizer.getTotalSize()}px` }}>
          <For each={[...groups().keys()]}>{(key) => <Group key={key} />}</For>
        </div>
      </ScrollView>
      <Show when={menu()} keyed>
        {(request) => <SidebarMenu {...request} controller={props.controller} onClose={() => setMenu()} />}
      </Show>
    </nav>
  )
}
