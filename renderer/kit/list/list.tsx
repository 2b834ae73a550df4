/*
 * Draws a searchable, grouped list whose state lives in one controller, created by List and handed
 * to its parts. The search field and the rows report typing, keys, hovering and focus to that
 * controller, and read the filter and the active row back from it. Focus can thus stay in the
 * field while the active row moves, with generated ids linking the two for screen readers. When
 * there are no groups, the additional row or else a status message takes their place.
 */
import {
  createEffect,
  createSignal,
  createUniqueId,
  For,
  Index,
  type JSX,
  Match,
  onCleanup,
  Show,
  Switch
} from "solid-js"
import { Button, IconButton } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import type { IconName } from "#renderer/kit/icon/icons.ts"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import type { Group } from "#renderer/kit/list/groups.ts"
import { createListController, type ListBehaviour, type ListController } from "#renderer/kit/list/list-controller.ts"
import { optionID } from "#renderer/kit/list/option-id.ts"
import "#renderer/kit/popup/surface.css"
import "./list.css"

interface Search {
  placeholder?: string
  autofocus?: boolean
  hideIcon?: boolean
  class?: string
  /** Shown after the search box. */
  action?: JSX.Element
}

interface ListProps<Item> extends ListBehaviour<Item> {
  /**
   * True stands for an empty set of options, so the field appears with its defaults. False or
   * undefined leaves it out.
   */
  search?: boolean | Search
  children: (item: Item) => JSX.Element
  /**
   * Asked only for groups with a non-empty category. If it returns nothing, the category itself is
   * the heading.
   */
  groupHeader?: (group: Group<Item>) => JSX.Element
  /**
   * Receives the finished button and has to place it in what it returns. If it returns null or
   * undefined, the bare button is used.
   */
  itemWrapper?: (item: Item, row: JSX.Element) => JSX.Element
  /**
   * Put into every row, not just the active one. Its slot name and the data-active attribute of
   * the row let styles tell them apart.
   */
  activeIcon?: IconName
  divider?: boolean
  /** An additional row after the last item. */
  add?: { render: () => JSX.Element; class?: string } | undefined
  /**
   * Replaces the text that quotes the filter as well as the general one, but gives way to the
   * loading and failure messages.
   */
  emptyMessage?: JSX.Element
  loadingMessage?: JSX.Element
  class?: string
}

/** A list to choose from, with a search field, groups, and one active row that keys and pointer move. */
export function List<Item>(props: ListProps<Item>) {
  // The props go in whole, because taking them apart here would read them once and lose their
  // reactivity.
  const list = createListController(props)
  // Names the scrolling element, which the field refers to, and is the prefix for the ids of
  // headers and rows.
  const id = createUniqueId()
  // The latest groups stay on the page while the next search is pending, so the list doesn't flash
  // empty at each letter.
  const groups = () => list.grouped.latest

  // Used either in place of the missing groups or after the rows of the last group, so it appears
  // once at most.
  const AddRow = () => (
    <Show when={props.add}>
      {(add) => (
        <div data-slot="list-item-add" class={add().class}>
          {add().render()}
        </div>
      )}
    </Show>
  )

  return (
    <div data-component="list" class={props.class}>
      <Show when={props.search === true ? {} : props.search}>
        {(search) => <SearchField search={search()} list={list} id={id} />}
      </Show>
      <div ref={list.setScrollRef} id={id} role={groups().length > 0 ? "listbox" : undefined} data-slot="list-scroll">
        <Index each={groups()} fallback={props.add ? <AddRow /> : <Message {...props} list={list} />}>
          {(group, position) => {
            // Index keeps the elements of a position and swaps the group inside them, so the
            // position is a fixed number and this id stays valid.
            const headerID = `${id}-${position}`
            // A function, because the number of groups may change while the position doesn't.
            const isLastGroup = () => position === groups().length - 1
            // In a group of three, index 2 has no next row, unless the group is the last and the
            // additional row follows it. Dividers depend on this.
            const hasNextRow = (index: number) =>
              index < group().items.length - 1 || (isLastGroup() && Boolean(props.add))
            return (
              <div role="group" aria-labelledby={group().category && headerID} data-slot="list-group">
                <Show when={group().category}>
                  <Header id={headerID} scroller={list.scroller()}>
                    {props.groupHeader?.(group()) ?? group().category}
                  </Header>
                </Show>
                <div data-slot="list-items">
                  <For each={group().items}>
                    {(item, index) => (
                      <Row
                        id={optionID(id, props.key(item))}
                        list={list}
                        view={props}
                        item={item}
                        index={index()}
                        hasNextRow={hasNextRow(index())}
                      />
                    )}
                  </For>
                  <Show when={isLastGroup()}>
                    <AddRow />
                  </Show>
                </div>
              </div>
            )
          }}
        </Index>
      </div>
    </div>
  )
}

function Row<Item>(props: {
  id: string | undefined
  list: ListController<Item>
  view: ListProps<Item>
  item: Item
  /**
   * Counts from zero within the row's own group.
   */
  index: number
  hasNextRow: boolean
}) {
  const key = () => props.view.key(props.item)
  // Compares identity, not keys: an equal copy of the current item isn't marked as selected. The
  // active row, in contrast, is found by its key.
  const selected = () => props.item === props.view.current
  // Kept in a constant because JSX creates the real element, which can stand in one place only, be
  // it inside the wrapper or alone. Focus makes the row active only if it is visible focus, as
  // from the Tab key, so pressing the mouse doesn't count as keyboard movement.
  const button = (
    <button
      type="button"
      id={props.id}
      role="option"
      aria-selected={selected()}
      data-slot="list-item"
      data-key={key()}
      data-active={key() === props.list.active()}
      data-selected={selected()}
      onClick={() => props.view.onSelect?.(props.item, props.index)}
      onKeyDown={(event) => props.list.onKeyDown(event)}
      onFocus={(event) => event.target.matches(":focus-visible") && props.list.setActive(key())}
      onMouseMove={(event) => props.list.hover(props.item, event)}
      onMouseLeave={() => props.list.leave()}
    >
      {props.view.children(props.item)}
      <Show when={selected()}>
        <Icon data-slot="list-item-selected-icon" name="check-small" size="small" />
      </Show>
      <Show when={props.view.activeIcon}>{(name) => <Icon data-slot="list-item-active-icon" name={name()} />}</Show>
      <Show when={props.view.divider && props.hasNextRow}>
        <span data-slot="list-item-divider" />
      </Show>
    </button>
  )
  return <>{props.view.itemWrapper?.(props.item, button) ?? button}</>
}

/**
 * Holds the focus while keys move the active row. Input events during a composition are skipped,
 * so the end of the composition has to hand over the finished text itself.
 */
function SearchField<Item>(props: { search: Search; list: ListController<Item>; id: string }) {
  const { t } = useI18n()
  // Also guards the reference to the active row, so that the field names none when the list has no
  // rows.
  const hasRows = () => props.list.flat().length > 0
  let input!: HTMLInputElement
  return (
    <div data-slot="list-search-wrapper">
      <label data-slot="list-search" class={props.search.class}>
        <Show when={!props.search.hideIcon}>
          <Icon name="magnifying-glass" />
        </Show>
        <input
          ref={input}
          type="text"
          role="combobox"
          aria-expanded={hasRows()}
          aria-controls={props.id}
          aria-activedescendant={hasRows() ? optionID(props.id, props.list.active()) : undefined}
          aria-label={props.search.placeholder ?? t("ui.list.search")}
          placeholder={props.search.placeholder}
          autofocus={props.search.autofocus}
          spellcheck={false}
          autocomplete="off"
          autocorrect="off"
          autocapitalize="off"
          value={props.list.filter()}
          // While an input method composes, the field holds the raw spelling, which would match nothing.
          onInput={(event) => event.isComposing || props.list.enterText(input.value)}
          onCompositionEnd={() => props.list.enterText(input.value)}
          onKeyDown={(event) => props.list.onKeyDown(event)}
        />
        <Show when={props.list.filter()}>
          <IconButton
            icon="circle-x"
            size="small"
            variant="ghost-muted"
            aria-label={t("ui.list.clearFilter")}
            onClick={() => {
              // Comes first, because clearing the filter removes the button that was clicked, and
              // the focus would be lost with it.
              input.focus()
              props.list.enterText("")
            }}
          />
        </Show>
      </label>
      {props.search.action}
    </div>
  )
}

/**
 * Marks itself as stuck while it lies at the top edge of the scrolled list.
 */
function Header(props: { id: string; scroller: HTMLElement | undefined; children: JSX.Element }) {
  const [isStuck, setStuck] = createSignal(false)
  let header!: HTMLDivElement
  // Runs again when the scrolling element changes, and does nothing as long as there is none.
  createEffect(() => {
    const scroller = props.scroller
    if (!scroller) return
    // With the scroller's top at 100, a header at 100 is stuck after scrolling by 40, but not at
    // scroll position 0, where it merely rests there. The extra pixel absorbs fractional
    // positions.
    const check = () =>
      setStuck(scroller.scrollTop > 0 && header.getBoundingClientRect().top <= scroller.getBoundingClientRect().top + 1)
    // A list may already be scrolled before the first scroll event arrives.
    check()
    scroller.addEventListener("scroll", check, { passive: true })
    // Runs before the effect repeats and when the header is removed, so no old scroller keeps
    // calling it.
    onCleanup(() => scroller.removeEventListener("scroll", check))
  })
  return (
    <div ref={header} id={props.id} data-slot="list-header" data-stuck={isStuck()}>
      {props.children}
    </div>
  )
}

/**
 * The first case that applies wins: loading, failure, the caller's message, the quoted filter,
 * then the general text. A retry therefore replaces the failure and its button with the loading
 * message as soon as loading starts.
 */
function Message<Item>(
  props: Pick<ListProps<Item>, "emptyMessage" | "loadingMessage"> & { list: ListController<Item> }
) {
  const { t } = useI18n()
  return (
    <div data-slot="list-empty-state" data-loading={props.list.grouped.loading} role="status">
      <div data-slot="list-message">
        <Switch fallback={t("ui.list.empty")}>
          <Match when={props.list.grouped.loading}>{props.loadingMessage ?? t("ui.list.loading")}</Match>
          <Match when={props.list.grouped.failed}>
            {t("ui.list.failed")}
            <Button size="compact" variant="ghost-accent" onClick={() => props.list.refetch()}>
              {t("common.retry")}
            </Button>
          </Match>
          <Match when={props.emptyMessage}>{(message) => <>{message()}</>}</Match>
          <Match when={props.list.filter()}>
            <span>{t("ui.list.emptyWithFilter.prefix")}</span>
            <span data-slot="list-filter">“{props.list.filter()}”</span>
            <Show when={t("ui.list.emptyWithFilter.suffix")}>{(suffix) => <span>{suffix()}</span>}</Show>
          </Match>
        </Switch>
      </div>
    </div>
  )
}
