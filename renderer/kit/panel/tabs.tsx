// Tab sets. `PanelTabs` is for panels, with tabs that can be closed; `Tabs` adds titled sections for fixed ones.

import { Tabs as Base } from "@kobalte/core/tabs"
import {
  type ComponentProps,
  createContext,
  createSignal,
  createUniqueId,
  type JSX,
  onCleanup,
  type ParentProps,
  Show,
  splitProps,
  useContext
} from "solid-js"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { slot, withAttributes } from "#renderer/kit/part.ts"
import "./tabs.css"

/** "normal" and "pill" highlight the current tab, "alt" underlines it, and "settings" is a vertical list. */
type RootProps = ComponentProps<typeof Base<"div">> & { variant?: "normal" | "alt" | "pill" | "settings" }

type TriggerProps = ComponentProps<typeof Base.Trigger<"button">> & {
  /** A second line below the title. */
  subtext?: JSX.Element
  /** Rendered beside the tab, so that pressing it doesn't select the tab. */
  closeButton?: JSX.Element
  /** Shows the close button only while the tab is hovered or has the focus. The Tab key skips it. */
  hideCloseButton?: boolean
  onMiddleClick?: () => void
}

/** The tab to which a close button belongs. */
const CurrentTab = createContext<{ labelID: string; hidesCloseButton: () => boolean | undefined }>()

/** Tells a tab set the id of a close button, until the button is removed. */
const AddCloseButton = createContext<(id: string) => void>()

export const Tabs = Object.assign(tabSet("tabs"), {
  SectionTitle: (props: ParentProps) => <div data-slot="tabs-section-title">{props.children}</div>
})

export const PanelTabs = Object.assign(tabSet("tabs-v2"), { CloseButton })

function tabSet(name: string) {
  function Root(props: RootProps) {
    const [own, rest] = splitProps(props, ["variant", "children"])
    const [buttonIDs, setButtonIDs] = createSignal<readonly string[]>([])
    function addCloseButton(id: string) {
      setButtonIDs((ids) => [...ids, id])
      onCleanup(() => setButtonIDs((ids) => ids.filter((other) => other !== id)))
    }
    return (
      <Base data-component={name} data-variant={own.variant ?? "normal"} {...rest}>
        <AddCloseButton.Provider value={addCloseButton}>{own.children}</AddCloseButton.Provider>
        {/* For screen readers, a tab list contains only tabs, so the buttons between them belong to this element. */}
        <Show when={buttonIDs().length > 0}>
          <div style={{ display: "contents" }} role="group" aria-owns={buttonIDs().join(" ")} />
        </Show>
      </Base>
    )
  }
  return Object.assign(Root, {
    List: withAttributes(Base.List, slot(`${name}-list`)),
    Trigger: (props: TriggerProps) => <Trigger {...props} set={name} />,
    Content: withAttributes(Base.Content, slot(`${name}-content`))
  })
}

function Trigger(props: TriggerProps & { set: string }) {
  const [own, rest] = splitProps(props, [
    "set",
    "class",
    "classList",
    "children",
    "subtext",
    "closeButton",
    "hideCloseButton",
    "onMiddleClick"
  ])
  const labelID = createUniqueId()
  const isMiddle = (event: MouseEvent) => event.button === 1 && own.onMiddleClick
  return (
    <div
      data-slot={`${own.set}-trigger-wrapper`}
      data-value={props.value}
      classList={{ ...own.classList, [own.class ?? ""]: Boolean(own.class) }}
      // Otherwise the tab list would make Tab skip the close button, and move the button's focus to the current tab.
      on:keydown={(event) => event.key === "Tab" && "closeButton" in own && event.stopPropagation()}
      on:focusin={(event) => event.target.role !== "tab" && event.stopPropagation()}
      // Otherwise the middle button would start automatic scrolling.
      onMouseDown={(event) => isMiddle(event) && event.preventDefault()}
      // Otherwise Linux would paste the selected text into the focused field.
      onMouseUp={(event) => isMiddle(event) && event.preventDefault()}
      onAuxClick={(event) => {
        if (!isMiddle(event)) return
        event.preventDefault()
        own.onMiddleClick?.()
      }}
    >
      <Base.Trigger data-slot={`${own.set}-trigger`} data-value={props.value} dir="auto" {...rest}>
        <span id={labelID} data-slot="tabs-label">
          {own.children}
        </span>
        <Show when={own.subtext}>{(text) => <span data-slot="tabs-subtext">{text()}</span>}</Show>
      </Base.Trigger>
      <CurrentTab.Provider value={{ labelID, hidesCloseButton: () => own.hideCloseButton }}>
        <Show when={own.closeButton}>
          {(button) => (
            <div data-slot="tabs-trigger-close-button" data-hidden={own.hideCloseButton}>
              {button()}
            </div>
          )}
        </Show>
      </CurrentTab.Provider>
    </div>
  )
}

interface CloseButtonProps extends Omit<ComponentProps<"button">, "onClick" | "onKeyDown"> {
  onClick?: (event: MouseEvent) => void
  onKeyDown?: (event: KeyboardEvent) => void
}

/**
 * Its accessible name ends with that of the tab. Keeps its events from the tab and the tab list, and doesn't take the
 * focus when clicked.
 */
function CloseButton(props: CloseButtonProps) {
  const [own, rest] = splitProps(props, ["onClick", "onKeyDown"])
  const { t } = useI18n()
  const id = createUniqueId()
  const tab = useContext(CurrentTab)
  useContext(AddCloseButton)?.(id)
  function stopEvent(event: Event) {
    event.preventDefault()
    event.stopPropagation()
  }
  return (
    <button
      type="button"
      id={id}
      data-slot="tabs-v2-close-button"
      tabIndex={tab?.hidesCloseButton() ? -1 : undefined}
      aria-labelledby={tab && `${id} ${tab.labelID}`}
      aria-label={t("ui.tabs.close")}
      {...rest}
      on:mousedown={stopEvent}
      on:click={(event) => {
        stopEvent(event)
        own.onClick?.(event)
      }}
      on:keydown={(event) => {
        own.onKeyDown?.(event)
        if (event.defaultPrevented || (event.key !== "Enter" && event.key !== " ")) return
        stopEvent(event)
        if (event.currentTarget.ariaDisabled !== "true") event.currentTarget.click()
      }}
    >
      <Icon name="close" size="small" />
    </button>
  )
}
