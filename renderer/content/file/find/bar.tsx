/*
 * Draws the search field of one viewer through a portal, outside the viewer's own element. The
 * query, matches and current index live in the `find` object: the bar reads its accessors and
 * sends typing, keys and clicks back to it. It also hands over its input element, which `find`
 * focuses and selects when the search opens. The position is a signal, measured anew from the
 * scrolling frame on resize and scroll.
 */
import { createSignal, onCleanup, onMount } from "solid-js"
import { Portal } from "solid-js/web"
import type { FileFind } from "#renderer/content/file/find/find.ts"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import type { IconName } from "#renderer/kit/icon/icons.ts"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import { scrollParent } from "#renderer/kit/scroll/parent.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./bar.css"

/** Floats at the top right of the element that scrolls the viewer. */
export function FileSearchBar(props: { find: FileFind; wrapper: HTMLElement }) {
  const { t } = useLanguage()
  const [place, setPlace] = createSignal({ top: "8px", right: "8px" })

  onMount(() => {
    // Looked up once on mount, so later updates measure the same element. The wrapper stands in
    // when no scroll parent is found.
    const frame = scrollParent(props.wrapper) ?? props.wrapper
    const updatePlace = () => setPlace(placeIn(frame))
    const observer = new ResizeObserver(updatePlace)
    // A ResizeObserver also reports when observation starts, which gives the first real position
    // without a separate call.
    observer.observe(frame)
    // A wider window can change the distance to the right edge while the frame keeps its size.
    observer.observe(document.documentElement)
    // The viewer in a card moves when the conversation around it scrolls.
    document.addEventListener("scroll", updatePlace, { capture: true, passive: true })
    onCleanup(() => {
      observer.disconnect()
      document.removeEventListener("scroll", updatePlace, true)
    })
  })

  // `action` isn't destructured: Solid passes props as getters, and `disabled` has to follow the
  // match count.
  const Action = (action: { icon: IconName; label: string; disabled?: boolean; onClick: () => void }) => (
    <Tooltip value={action.label}>
      <IconButton
        icon={action.icon}
        iconSize="small"
        variant="ghost"
        aria-label={action.label}
        disabled={action.disabled}
        onClick={() => action.onClick()}
      />
    </Tooltip>
  )

  return (
    <Portal>
      <div
        data-component="file-search"
        role="search"
        style={place()}
        on:pointerdown={(event) => event.stopPropagation()}
      >
        <Icon name="magnifying-glass" size="small" />
        <input
          ref={(element) => props.find.setInput(element)}
          spellcheck={false}
          aria-label={t("ui.fileSearch.placeholder")}
          placeholder={t("ui.fileSearch.placeholder")}
          value={props.find.query()}
          onInput={(event) => event.isComposing || props.find.setQuery(event.currentTarget.value)}
          onCompositionEnd={(event) => props.find.setQuery(event.currentTarget.value)}
          on:keydown={(event) => props.find.onInputKeyDown(event)}
        />
        <output>{props.find.count() === 0 ? "0/0" : `${props.find.index() + 1}/${props.find.count()}`}</output>
        <Action
          icon="chevron-up"
          label={t("ui.fileSearch.previousMatch")}
          disabled={props.find.count() === 0}
          onClick={() => props.find.next(-1)}
        />
        <Action
          icon="chevron-down"
          label={t("ui.fileSearch.nextMatch")}
          disabled={props.find.count() === 0}
          onClick={() => props.find.next(1)}
        />
        <Action icon="close-small" label={t("ui.fileSearch.close")} onClick={() => props.find.close()} />
      </div>
    </Portal>
  )
}

/** Returns the corner of the frame's visible part. */
function placeIn(frame: HTMLElement) {
  const { top, right } = frame.getBoundingClientRect()
  // An unset property reads as an empty string, which parses to NaN and so becomes 0.
  const title = Number.parseFloat(getComputedStyle(frame).getPropertyValue("--session-title-height")) || 0
  const outerTop = scrollParent(frame)?.getBoundingClientRect().top ?? 0
  // With outerTop 0, a frame at top 100 and a title of 40 give 136px. Scrolled to top -300, the
  // same frame gives 8px, so the bar stays in view.
  return {
    top: `${Math.round(Math.max(outerTop + 8, top + title - 4))}px`,
    right: `${Math.round(innerWidth - right) + 8}px`
  }
}
