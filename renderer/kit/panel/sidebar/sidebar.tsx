/*
 * Lays out a sidebar whose open state lives in the `useSidebar` context, so the triggers and the
 * rail need the same provider above them as the panel. In a wide window the panel is an `aside`
 * that is hidden when closed; in a narrow one it is a modal dialog mounted inside the same root.
 * Triggers call `toggle`, the panel and the edge react to `open`, and the focus then passes to the
 * trigger that has become visible.
 */
import { Dialog } from "@kobalte/core/dialog"
import { type ComponentProps, createEffect, type JSX, on, Show, splitProps } from "solid-js"
import type { IconButtonProps } from "#renderer/kit/control/button.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { ResizeHandle, type ResizeHandleProps } from "#renderer/kit/panel/resize/handle.tsx"
import { SidebarEdgeButton } from "#renderer/kit/panel/sidebar/edge.tsx"
import { useSidebar } from "#renderer/kit/panel/sidebar/sidebar-state.ts"
import "./sidebar.css"

interface SidebarProps extends Omit<ComponentProps<"div">, "ref"> {
  label: string
  /** Makes the panel inert. */
  disabled?: boolean
  panelClass?: string
  overlayClass?: string
  /** Shown at the window's edge while the sidebar is closed. */
  edge?: JSX.Element
  rail?: JSX.Element
}

export function Sidebar(props: SidebarProps) {
  const [own, rest] = splitProps(props, ["label", "disabled", "panelClass", "overlayClass", "edge", "rail", "children"])
  const sidebar = useSidebar()
  let root!: HTMLDivElement

  // The pressed button has just been hidden, so its counterpart gets the focus.
  function focusTrigger() {
    // After opening, the trigger inside `SidebarHeader` is wanted; after closing, the one in
    // `edge`. If there is none, the focus isn't moved.
    const place = sidebar.open() ? "sidebar-header" : "sidebar-edge"
    root.querySelector<HTMLElement>(`[data-slot="${place}"] [data-sidebar="trigger"]`)?.focus({ preventScroll: true })
  }
  // The sidebar also opens and closes when the window is resized. Then the focus is elsewhere, and must stay there.
  const hasFocus = () => root.contains(document.activeElement)
  // `defer` skips the first run, so mounting doesn't move the focus. The microtask lets the
  // `hidden` attributes change first, since a hidden trigger can't be focused.
  createEffect(on(sidebar.open, () => queueMicrotask(() => hasFocus() && focusTrigger()), { defer: true }))

  // Mounting the portal in `root` keeps the dialog within reach of `hasFocus` and `focusTrigger`,
  // which look only there.
  const Modal = () => (
    <Dialog open={sidebar.open()} onOpenChange={sidebar.setOpen}>
      <Dialog.Portal mount={root}>
        <Dialog.Overlay data-slot="sidebar-overlay" class={own.overlayClass} />
        <Dialog.Content
          data-slot="sidebar-panel"
          data-mobile="true"
          class={own.panelClass}
          inert={own.disabled}
          onCloseAutoFocus={(event) => {
            // Replaces the dialog's own choice of where the focus returns.
            event.preventDefault()
            // The body has the focus when the focused element was removed with the dialog. Focus
            // that has moved outside the sidebar is left alone.
            if (hasFocus() || document.activeElement === document.body) focusTrigger()
          }}
        >
          <Dialog.Title class="sr-only">{own.label}</Dialog.Title>
          {own.children}
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog>
  )

  // A closed `aside` stays mounted, so its children keep their state. Crossing the breakpoint
  // swaps the two branches, and JSX children are then created anew.
  return (
    <div ref={root} data-slot="sidebar" data-state={sidebar.state()} data-mobile={sidebar.isMobile()} {...rest}>
      <Show when={!sidebar.isMobile()} fallback={<Modal />}>
        <aside
          data-slot="sidebar-panel"
          class={own.panelClass}
          aria-label={own.label}
          inert={own.disabled}
          hidden={!sidebar.open()}
        >
          {own.children}
        </aside>
      </Show>
      <div data-slot="sidebar-edge" hidden={sidebar.open()}>
        {own.edge}
      </div>
      {own.rail}
    </div>
  )
}

export const SidebarHeader = (props: ComponentProps<"div">) => <div data-slot="sidebar-header" {...props} />
export const SidebarContent = (props: ComponentProps<"div">) => <div data-slot="sidebar-content" {...props} />
export const SidebarFooter = (props: ComponentProps<"div">) => <div data-slot="sidebar-footer" {...props} />

interface SidebarTriggerProps extends Omit<IconButtonProps, "onClick"> {
  label: string
  /** The id of the element that it opens. */
  controls?: string
  /** Renders the trigger as a handle on that edge. */
  edge?: "left" | "right"
  /** Calling `preventDefault()` keeps the sidebar as it is. */
  onClick?: (event: MouseEvent) => void
}

export function SidebarTrigger(props: SidebarTriggerProps) {
  const [own, rest] = splitProps(props, ["label", "controls", "edge", "icon", "onClick"])
  const sidebar = useSidebar()
  const triggerProps = () => ({
    "data-sidebar": "trigger",
    "aria-expanded": sidebar.open(),
    "aria-controls": own.controls,
    // The caller's handler runs first, so that the check below sees its `preventDefault()`.
    onClick(event: MouseEvent) {
      own.onClick?.(event)
      if (!event.defaultPrevented) sidebar.toggle()
    }
  })
  return (
    <Show
      when={own.edge}
      fallback={<ToolButton icon={own.icon ?? "sidebar-right"} label={own.label} {...triggerProps()} {...rest} />}
    >
      {(side) => <SidebarEdgeButton side={side()} label={own.label} {...triggerProps()} {...rest} />}
    </Show>
  )
}

/**
 * Exists only while a wide sidebar is open. `rest` comes last, so a caller's `onDblClick` replaces
 * the reset.
 */
export function SidebarRail(props: Omit<ResizeHandleProps, "direction"> & { onReset: () => void }) {
  const [own, rest] = splitProps(props, ["onReset"])
  const sidebar = useSidebar()
  return (
    <Show when={sidebar.open() && !sidebar.isMobile()}>
      <ResizeHandle
        direction="horizontal"
        edge="end"
        data-slot="sidebar-rail"
        onDblClick={() => own.onReset()}
        {...rest}
      />
    </Show>
  )
}
